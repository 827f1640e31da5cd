import { type ReactNode, useId } from 'react';
import type { AccountView } from '../../account/account-status';
import { BrandMark } from '../kit';

/** What both screens before the application get from the main window. */
export type AccountScreenProps = { account: AccountView; onAccountChange: (status: AccountView) => void };

type AccountCardProps = {
  title: string;
  wink?: boolean;
  /** What is going on; like the error it appears below the card, which stays where it is. */
  waiting?: ReactNode;
  error?: string;
  children: ReactNode;
};

/** The one card on the window of somebody who isn't in yet. */
export function AccountCard({ title, wink, waiting, error, children }: AccountCardProps) {
  const titleId = useId();
  return (
    <main className="signin" aria-labelledby={titleId}>
      <div className="signin-card">
        <div className="lockup">
          <BrandMark size="signin" wink={wink} />
          <span>Tavlo</span>
        </div>
        <h1 id={titleId}>{title}</h1>
        {children}
        <div className="signin-news">
          {waiting}
          {error && (
            <p className="error" role="alert">
              {error}
            </p>
          )}
        </div>
      </div>
    </main>
  );
}
