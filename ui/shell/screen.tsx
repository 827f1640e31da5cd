import { Component, type ReactNode, Suspense } from 'react';
import { Button } from '../kit';
import { useLocale } from '../locale';

type ScreenProps = {
  children: ReactNode;
  /** Called instead of showing an error message, for parts that lie over the page or are optional. */
  onFailed?: () => void;
};

/** The place of one screen. It is empty while the screen loads. If rendering fails, the rest of the window stays. */
export class Screen extends Component<ScreenProps, { failed: boolean }> {
  override state = { failed: false };
  static getDerivedStateFromError = () => ({ failed: true });

  override componentDidCatch() {
    this.props.onFailed?.();
  }

  override render() {
    if (!this.state.failed) return <Suspense>{this.props.children}</Suspense>;
    return this.props.onFailed ? null : <FailedPage onRetry={() => this.setState({ failed: false })} />;
  }
}

function FailedPage({ onRetry }: { onRetry: () => void }) {
  const { t } = useLocale();
  return (
    <div className="empty" role="alert">
      <p>{t('pageFailed')}</p>
      <Button onClick={onRetry}>{t('tryAgain')}</Button>
    </div>
  );
}
