import { BrandMark } from '../kit';

/** Stands in for a screen that this build does not have yet. */
export function ComingScreen() {
  return (
    <main className="signin">
      <div className="signin-card">
        <BrandMark size="signin" wink />
        <p className="quiet">This screen is not built yet.</p>
      </div>
    </main>
  );
}
