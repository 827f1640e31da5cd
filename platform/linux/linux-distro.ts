type LinuxPackage = 'deb' | 'rpm' | 'appimage';

/** The names in `/etc/os-release` of distributions with rpm packages. */
const RPM_IDS = [
  'almalinux',
  'amzn',
  'centos',
  'eurolinux',
  'fedora',
  'mageia',
  'mandriva',
  'nobara',
  'ol',
  'openmandriva',
  'opensuse',
  'opensuse-leap',
  'opensuse-tumbleweed',
  'pclinuxos',
  'redhat',
  'rhel',
  'rocky',
  'scientific',
  'sled',
  'sles',
  'suse',
  'virtuozzo',
];

/** Their names in a browser's user-agent text. */
const RPM_UA =
  /fedora|red ?hat|centos|rocky|almalinux|opensuse|\bsuse\b|mageia|mandriva|pclinuxos|amazon linux|oracle linux/i;

/** Chooses the package by an os-release file or a user-agent text. The deb is only for Debian, not its derivatives. */
export function linuxPackageFormat(text: string): LinuxPackage {
  const [id, like] = [/^ID=(.*)$/m, /^ID_LIKE=(.*)$/m].map((line) => line.exec(text)?.[1]);
  if (id === undefined && like === undefined) {
    if (RPM_UA.test(text)) return 'rpm';
    return /debian/i.test(text) && !/ubuntu/i.test(text) ? 'deb' : 'appimage';
  }
  const unquoted = (value = '') => value.trim().replace(/^(["'])(.*)\1$/, '$2');
  const ids = [unquoted(id), ...unquoted(like).split(/\s+/)].map((name) => name.trim().toLowerCase()).filter(Boolean);
  if (ids[0] === 'debian') return 'deb';
  return ids.some((name) => RPM_IDS.includes(name)) ? 'rpm' : 'appimage';
}

/** The name of the build on the download page. */
export function linuxDownloadKey(text: string): 'linuxDeb' | 'linuxRpm' | 'linux' {
  const keys = { deb: 'linuxDeb', rpm: 'linuxRpm', appimage: 'linux' } as const;
  return keys[linuxPackageFormat(text)];
}
