import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { ffmpegBin } from '../library/media/ffmpeg';

/**
 * Simulates for FFmpeg that the drive fails in the middle of a file. The real FFmpeg reads the file from a server that
 * breaks off there, which causes the same read error. `vi.unstubAllEnvs` ends this.
 */
export async function failDriveOf(file: string): Promise<void> {
  const bytes = readFileSync(file);
  const size = bytes.length;
  const server = createServer((request, response) => {
    const from = Number(/bytes=(\d+)/.exec(request.headers.range ?? '')?.[1] ?? 0);
    response.writeHead(206, { 'Content-Length': size - from, 'Content-Range': `bytes ${from}-${size - 1}/${size}` });
    response.write(bytes.subarray(from, size / 2), () => response.destroy());
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  server.unref();
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/film`;
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-failing-drive-'));
  const script = `#!/bin/sh
for given; do
  [ "$given" = "${file}" ] && given=${address}
  shift
  set -- "$@" "$given"
done
exec "${ffmpegBin()}" "$@"`;
  writeFileSync(join(folder, 'ffmpeg'), script, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  onTestFinished(() => rmSync(folder, { recursive: true }));
}
