import { createContext, type ReactNode, useContext } from 'react';
import type { StructureMode } from '#shared/records/novels';
import type { usePartActions } from './part-actions';

interface ManuscriptState {
  novelId: string;
  structureMode: StructureMode;
  /** The part of the novel that is open: `all`, `act`, `chapter` or `scene`. */
  viewMode: string;
  isOutlineOpen: boolean;
  actions: ReturnType<typeof usePartActions>;
}

/** The state that all parts of the text share. It stays the same when a part changes, so that no other part renders. */
export const ManuscriptContext = createContext<ManuscriptState | null>(null);

export const useManuscript = (): ManuscriptState => useContext(ManuscriptContext)!;

/** A row of the text, beside the column of the outline. */
export const Row = ({ outline, children }: { outline?: ReactNode; children: ReactNode }) => (
  <div className="row">
    <div className="main-column">{children}</div>
    {useManuscript().isOutlineOpen && <div className="outline-column">{outline}</div>}
  </div>
);
