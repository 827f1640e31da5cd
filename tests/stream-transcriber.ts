import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/**
 * Replaces the stream transcriber with a program that understands no speech. Instead, the JavaScript code in
 * `behaviour` decides what it reports. There, `say` writes one record, and `heard` calls back with each piece of audio
 * and the total seconds of audio so far.
 */
export function placeStreamTranscriber(userData: string, behaviour: string): void {
  const path = join(userData, 'whisper', 'bin', 'tavlo-transcribe-stream');
  mkdirSync(dirname(path), { recursive: true });
  const program = `#!${process.execPath}
const say = (record) => process.stdout.write(JSON.stringify(record) + '\\n');
const heard = (hear) => {
  let bytes = 0;
  process.stdin.on('data', (audio) => hear(audio, (bytes += audio.length) / 32_000));
};
process.stdin.on('end', () => process.exit());
${behaviour}
`;
  writeFileSync(path, program);
  chmodSync(path, 0o755);
}
