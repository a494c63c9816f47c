import { Component, type ReactNode } from 'react';
import type { StructureMode } from '#shared/records/novels';
import { scrollToTarget } from './scroll-to-target';
import { findTopViewPosition, type ViewPosition } from './view-position';

interface SteadyStructureProps {
  mode: StructureMode | undefined;
  children: ReactNode;
}

/**
 * Keeps the line at the top of the window in place when the structure mode changes, which renders the novel anew. Only
 * a class component can read the old page right before the change.
 */
export class SteadyStructure extends Component<SteadyStructureProps> {
  private end = () => {};

  override getSnapshotBeforeUpdate({ mode }: SteadyStructureProps): ViewPosition | null {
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
