import { Component, type ErrorInfo, type ReactNode } from 'react';
import { toError } from '#shared/errors';
import { ConsoleLogger } from './console-logger';
import { reportCrash } from './crash-reports';
import { isCrashReportingEnabled } from './run-flags';

interface Props {
  translate: (key: string) => string;
  /** Where the page is: at another place the children get another chance. */
  place?: string;
  children: ReactNode;
}

/** Shows what went wrong in place of what failed. It needs no themes and no data, and so can stand around everything. */
export class AppErrorBoundary extends Component<Props, { error: Error | null }> {
  override state = { error: null };
  private readonly logger = ConsoleLogger.child(['RENDERER', 'REACT']);
  private readonly reportsCrashes = isCrashReportingEnabled();

  static getDerivedStateFromError(thrown: unknown) {
    return { error: toError(thrown) };
  }

  override componentDidUpdate({ place }: Props) {
    if (this.state.error && place !== this.props.place) this.setState({ error: null });
  }

  override componentDidCatch(thrown: unknown, { componentStack }: ErrorInfo) {
    const error = toError(thrown);
    this.logger.error('Unhandled error while the page was rendering.', { error, componentStack });
    if (this.reportsCrashes) {
      reportCrash(error, { tags: { 'error.scope': 'app-error-boundary' }, extras: { componentStack } });
    }
  }

  override render() {
    const error = this.state.error as Error | null;
    if (!error) return this.props.children;
    return (
      <div role="alert" style={look}>
        <h1 style={{ fontSize: 20 }}>{this.props.translate('system.errorBoundary.title')}</h1>
        <p>{error.message}</p>
      </div>
    );
  }
}

/** Also readable where the page behind it is dark. */
const look = {
  padding: 32,
  fontFamily: 'system-ui, sans-serif',
  color: '#171717',
  backgroundColor: '#fafafa',
};
