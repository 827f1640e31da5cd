import { type ReactNode, useId } from 'react';
import type { AccountView } from '../../account/account-status';
import { BrandMark } from '../kit';

/** The properties of the two screens that can appear before the application. */
export type AccountScreenProps = { account: AccountView; onAccountChange: (status: AccountView) => void };

type AccountCardProps = {
  title: string;
  wink?: boolean;
  /** What is going on. Like the error, it appears below everything else, which stays in its place. */
  waiting?: ReactNode;
  error?: string;
  children: ReactNode;
};

/** The only card in the window, until the user gets into the application. */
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
