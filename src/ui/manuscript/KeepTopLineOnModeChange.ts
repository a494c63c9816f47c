import { Component, type ReactNode } from 'react';
import type { StructureMode } from '#shared/records/novels';
import { scrollToTarget } from './scroll-to-target';
import { findTopViewPosition, type ViewPosition } from './view-position';

interface KeepTopLineOnModeChangeProps {
  mode: StructureMode | undefined;
  children: ReactNode;
}

/**
 * Keeps the line at the top of the window in place while a new structure mode renders the whole novel again. Only a class
 * component can read the old page right before that.
 */
export class KeepTopLineOnModeChange extends Component<KeepTopLineOnModeChangeProps> {
  private end = () => {};

  override getSnapshotBeforeUpdate({ mode }: KeepTopLineOnModeChangeProps): ViewPosition | null {
    return mode === this.props.mode ? null : findTopViewPosition({ withHeadings: false });
  }

  override componentDidUpdate(_props: unknown, _state: unknown, top: ViewPosition | null) {
    if (!top) return;
    this.end();
    this.end = scrollToTarget(top, () => {});
  }

  override componentWillUnmount() {
    this.end();
  }

  override render() {
    return this.props.children;
  }
}
