import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { linuxPackageFormat } from '../platform/linux/linux-distro';
import { check, downloadPage, newer, releaseFromPage } from './updates';

afterEach(() => vi.unstubAllEnvs());

test.each([
  ['1.10.0', '1.9.9', true],
  ['v2.0', '2.0.0', false],
  ['1.2.3.9', '1.2.3', false],
  ['1.2.4', '1.2.3-beta', true],
  ['1.9.0', '2.0.0', false],
])('%s is newer than %s: %s', (latest, current, expected) => {
  expect(newer(latest, current)).toBe(expected);
});

test.each([
  ['https://any.test/', 'https://any.test/download/'],
  ['http://[::1]:80', 'http://[::1]:80/download/'],
  ['http://any.test', downloadPage('')],
  ['file:///etc', downloadPage('')],
])('the download page of %s', (site, page) => {
  expect(downloadPage(site)).toBe(page);
});

test.each([
  ['NAME=x\nID="rocky"\nID_LIKE="rhel centos fedora"', 'rpm'],
  ['ID=debian', 'deb'],
  ['ID=ubuntu\nID_LIKE=debian', 'appimage'],
  ['ID=arch', 'appimage'],
  ['Mozilla/5.0 (X11; Fedora; Linux x86_64)', 'rpm'],
  ['Mozilla/5.0 (X11; Debian; Linux)', 'deb'],
  ['Mozilla/5.0 (X11; Ubuntu; Linux; Debian)', 'appimage'],
])('for %j, offers the %s', (text, format) => {
  expect(linuxPackageFormat(text)).toBe(format);
});

const block = (key: string, status: string, link: string) =>
  `<article class="card" data-platform="${key}"><p data-status="${status}">
    <a href="/help">Help</a><a class="button" href="${link}">Download</a></article>`;
const page = `<p class="download-hero-meta" id="v">
  v1.4.0 · today</p>
  ${block('windows', 'available', 'https://files.test/Tavlo%20Setup.exe?a=1&amp;b=2')}
  ${block('mac', 'available', 'https://files.test/100%')}
  ${block('macIntel', 'soon', 'https://files.test/intel.dmg')}
  ${block('linux', 'available', 'https://files.test/tavlo.AppImage')}`;

test.each([
  ['win32', 'x64', '', 'https://files.test/Tavlo%20Setup.exe?a=1&b=2', 'Tavlo Setup.exe'],
  ['darwin', 'x64', '', 'https://files.test/100%', '100%'],
  ['linux', 'x64', 'ID=fedora', 'https://files.test/tavlo.AppImage', 'tavlo.AppImage'],
])('on %s (%s) the page offers the fitting build', (platform, architecture, release, url, name) => {
  expect(releaseFromPage(page, platform, architecture, release)).toEqual({ latest: '1.4.0', url, name });
});

test('a check follows a few redirects and says in a sentence what went wrong', async () => {
  const answers: Record<string, [number, string]> = {
    '/moved/download/': [302, '../../new/'],
    '/new/': [200, page],
    '/round/download/': [301, '/round/download/'],
    '/plain/download/': [302, 'ftp://any.test/'],
    '/empty/download/': [200, '<html>'],
    '/down/download/': [503, ''],
  };
  const server = createServer((request, response) => {
    const [status, content] = answers[request.url ?? ''] ?? [404, ''];
    response.writeHead(status, status < 400 && status > 299 ? { Location: content } : {}).end(content);
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const checkAt = (path: string) => {
    vi.stubEnv('SITE_URL', site + path);
    return check('1.3.9');
  };
  try {
    expect(await checkAt('/moved')).toMatchObject({ current: '1.3.9', latest: '1.4.0', available: true });
    await expect(checkAt('/round')).rejects.toThrow('Could not check for updates.');
    await expect(checkAt('/plain')).rejects.toThrow('Could not check for updates.');
    await expect(checkAt('/empty')).rejects.toThrow('No published update was found.');
    await expect(checkAt('/down')).rejects.toThrow('Could not check for updates (503).');
  } finally {
    server.closeAllConnections();
    await new Promise((closed) => server.close(closed));
  }
  await expect(checkAt('/moved')).rejects.toThrow('Could not check for updates.');
});
