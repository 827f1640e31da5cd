// Loaded before the actual script, because an older Node couldn't even parse that, and would only report a syntax
// error.
const { engines } = require('../package.json');

const numbers = (version) => version.match(/\d+/g).map(Number);
const [firstMajor, firstMinor] = numbers(engines.node);
const [major, minor] = numbers(process.version);
// With a later major version than the oldest supported one, the tools for tests need at least 22.12.
const isForTests = process.argv.includes('--tests') && major > firstMajor;
const [wantedMajor, wantedMinor] = isForTests ? [22, 12] : [firstMajor, firstMinor];
if (major < wantedMajor || (major === wantedMajor && minor < wantedMinor)) {
  const who = isForTests ? "Tavlo's tests need" : 'Tavlo needs';
  console.error(
    `${who} Node ${wantedMajor}.${wantedMinor} or newer, but this is ${process.version}. You can get one from nodejs.org.`,
  );
  process.exit(1);
}
