import { useState } from 'react';
import { classNames } from '../kit';
import { httpsUrlOrEmpty } from '../links';
import { initialsFor, lookupAvatar, type PeopleDirectoryEntry } from './people-directory';

type PersonAvatarProps = {
  name: string;
  directory?: readonly PeopleDirectoryEntry[];
  /** The person's picture, if it is known. Otherwise the directory is searched. */
  image?: string;
  className?: string;
};

export function PersonAvatar({ name, directory = [], image, className }: PersonAvatarProps) {
  const [failed, setFailed] = useState('');
  const address = httpsUrlOrEmpty(image) || lookupAvatar(name, directory);
  const style = classNames('avatar', className);
  if (address && address !== failed) {
    return <img className={style} src={address} alt="" draggable={false} onError={() => setFailed(address)} />;
  }
  return (
    <span className={style} aria-hidden="true">
      {initialsFor(name)}
    </span>
  );
}

export function PeopleList({
  names,
  directory,
}: {
  names: readonly string[];
  directory: readonly PeopleDirectoryEntry[];
}) {
  const shown = names.map((name) => name.trim()).filter(Boolean);
  if (!shown.length) return null;
  return (
    <div className="people">
      {shown.map((name, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two people may have the same name
        <span key={`${i} ${name}`}>
          <PersonAvatar name={name} directory={directory} />
          {name}
        </span>
      ))}
    </div>
  );
}
