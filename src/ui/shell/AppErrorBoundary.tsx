/*
 * Catches what its children throw while they render, and shows a message with buttons in their
 * place. React first derives the error state, then calls `componentDidCatch`, which logs the error
 * and reports it if that is enabled. The error is cleared by either button, or by an update after
 * the location hash has changed. The children are then rendered anew, and if they throw again, it
 * all starts over.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { toError } from '#shared/errors';
import { ConsoleLogger } from './console-logger';
import { reportCrash } from './crash-reports';
import { isCrashReportingEnabled } from './run-flags';

/** Where the novels are listed. */
const HOME = '#/novels';

interface Props {
  translate: (key: string) => string;
  children: ReactNode;
}

interface State {
  error: Error | null;
  /** Where the page was. At another place the children get another chance. */
  place?: string;
}

/** Shows what went wrong in place of what failed. It needs no themes and no data, and so can stand around everything. */
export class AppErrorBoundary extends Component<Props, State> {
  override state: State = { error: null };
  private readonly logger = ConsoleLogger.child(['RENDERER', 'REACT']);
  /**
   * Read once, when the boundary is created.
   */
  private readonly reportsCrashes = isCrashReportingEnabled();

  /**
   * React calls this during rendering, so it must have no side effects. Logging waits for
   * `componentDidCatch`.
   */
  static getDerivedStateFromError(thrown: unknown) {
    return { error: toError(thrown), place: location.hash };
  }

  /**
   * Nothing here listens for navigation, so the comparison is made only when the boundary updates.
   * Checking `error` prevents a loop: `tryAgain` causes another update, but by then the error is
   * null.
   */
  override componentDidUpdate() {
    const { error, place } = this.state;
    if (error && place !== location.hash) this.tryAgain();
  }

  private readonly tryAgain = () => this.setState({ error: null });

  /**
   * The hash is set before the children get another chance. If they fail again, the recorded place
   * is already the list of novels, and the button that leads there is left out.
   */
  private readonly leave = () => {
    location.hash = HOME;
    this.tryAgain();
  };

  override componentDidCatch(thrown: unknown, { componentStack }: ErrorInfo) {
    const error = toError(thrown);
    this.logger.error('Unhandled error while the page was rendering.', { error, componentStack });
    if (this.reportsCrashes) {
      reportCrash(error, { tags: { 'error.scope': 'app-error-boundary' }, extras: { componentStack } });
    }
  }

  override render() {
    const { error } = this.state;
    const { translate, children } = this.props;
    if (!error) return children;
    return (
      <div role="alert" style={look}>
        <h1 style={{ margin: 0, fontSize: 16 }}>{translate('system.errorBoundary.title')}</h1>
        <p style={{ margin: '8px 0 12px', overflowWrap: 'anywhere' }}>{error.message}</p>
        <button type="button" onClick={this.tryAgain} style={button}>
          {translate('system.errorBoundary.tryAgain')}
        </button>
        {location.hash !== HOME && (
          <button type="button" onClick={this.leave} style={button}>
            {translate('system.errorBoundary.toNovels')}
          </button>
        )}
      </div>
    );
  }
}

/** Also readable where the page behind it is dark. */
const look = {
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
