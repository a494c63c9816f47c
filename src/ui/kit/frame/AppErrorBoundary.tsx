import { Component, type ErrorInfo, type ReactNode, useEffect, useRef } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { toError } from '#shared/errors';
import { ConsoleLogger } from '../diagnostics/console-logger';
import { reportCrash } from '../diagnostics/crash-reports';

const HOME = '/novels';

interface Props {
  translate: (key: string) => string;
  children: ReactNode;
}

/**
 * Shows an error message in place of a part that failed to render. It needs neither theme nor data, so it works around
 * every part of the page.
 */
export class AppErrorBoundary extends Component<Props, { error: Error | null }> {
  override state = { error: null };
  private readonly logger = ConsoleLogger.child(['RENDERER', 'REACT']);

  static getDerivedStateFromError(thrown: unknown) {
    return { error: toError(thrown) };
  }

  private readonly tryAgain = () => this.setState({ error: null });

  override componentDidCatch(thrown: unknown, { componentStack }: ErrorInfo) {
    const error = toError(thrown);
    this.logger.error('Unhandled error while the page was rendering.', { error, componentStack });
    reportCrash(error, { tags: { 'error.scope': 'app-error-boundary' }, extras: { componentStack } });
  }

  override render() {
    const { error } = this.state;
    const { translate, children } = this.props;
    return error ? <Failure error={error} translate={translate} onTryAgain={this.tryAgain} /> : children;
  }
}

interface FailureProps extends Pick<Props, 'translate'> {
  error: Error;
  onTryAgain: () => void;
}

function Failure({ error, translate, onTryAgain }: FailureProps) {
  const { pathname } = useLocation();
  const navigate = useNavigate();
  const shownPath = useRef(pathname);
  // After a page change, the failed part is tried again.
  useEffect(() => {
    if (pathname !== shownPath.current) onTryAgain();
  }, [pathname, onTryAgain]);
  return (
    <div role="alert" style={style}>
      <h1 style={{ margin: 0, fontSize: 16 }}>{translate('system.errorBoundary.title')}</h1>
      <p style={{ margin: '8px 0 12px', overflowWrap: 'anywhere' }}>{error.message}</p>
      <button type="button" onClick={onTryAgain} style={button}>
        {translate('system.errorBoundary.tryAgain')}
      </button>
      {pathname !== HOME && (
        <button type="button" onClick={() => navigate(HOME)} style={button}>
          {translate('system.errorBoundary.toNovels')}
        </button>
      )}
    </div>
  );
}

/** The colours are fixed, because the theme may not be loaded. They are readable on light and dark pages. */
const style = {
  padding: 16,
  font: '14px/1.5 system-ui, sans-serif',
  color: '#171717',
  backgroundColor: '#fafafa',
};

const button = {
  margin: '0 8px 8px 0',
  padding: '6px 12px',
  font: 'inherit',
  color: 'inherit',
  background: 'none',
  border: '1px solid #a3a3a3',
  borderRadius: 6,
  cursor: 'pointer',
};
