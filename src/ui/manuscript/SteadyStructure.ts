import { Component, type ReactNode } from 'react';
import type { StructureMode } from '#shared/records/novels';
import { approach } from './arrival';
import { findTopViewPosition, type ViewPosition } from './view-position';

interface SteadyStructureProps {
  mode: StructureMode | undefined;
  children: ReactNode;
}

/**
 * A novel that gets acts or chapters, or loses them, is drawn anew. The line at the top of the window stays there: only a
 * class component hears of the change while the old page still stands.
 */
export class SteadyStructure extends Component<SteadyStructureProps> {
  private end = () => {};

  override getSnapshotBeforeUpdate({ mode }: SteadyStructureProps): ViewPosition | null {
    return mode === this.props.mode ? null : findTopViewPosition({ withHeadings: false });
  }

  override componentDidUpdate(_props: unknown, _state: unknown, top: ViewPosition | null) {
    if (!top) return;
    this.end();
    this.end = approach(top, () => {});
  }

  override componentWillUnmount() {
    this.end();
  }

  override render() {
    return this.props.children;
  }
}
