// Loaded before the script that was asked for: an older Node couldn't even read that one, and would only say so.
const { engines } = require('../package.json');

const numbers = (version) => version.match(/\d+/g).map(Number);
const [firstMajor, firstMinor] = numbers(engines.node);
const [major, minor] = numbers(process.version);
// What the tests check the code with needs more of the later ones.
const isForTests = process.argv.includes('--tests') && major > firstMajor;
const [wantedMajor, wantedMinor] = isForTests ? [22, 12] : [firstMajor, firstMinor];
if (major < wantedMajor || (major === wantedMajor && minor < wantedMinor)) {
  const who = isForTests ? 'The tests of Tavlo need' : 'Tavlo needs';
  console.error(
    `${who} Node ${wantedMajor}.${wantedMinor} or newer, and this is ${process.version}. Get one from nodejs.org.`,
  );
  process.exit(1);
}
