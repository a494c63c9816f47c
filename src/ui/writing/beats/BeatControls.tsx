import type { ReactNodeViewProps } from '@tiptap/react';
import { useRun } from '../runs';
import { BeatForm } from './BeatForm';
import { beatKey } from './beat-writing';
import { RunningBeat } from './RunningBeat';
import { useBeat } from './use-beat';

export interface BeatControlsProps
  extends Pick<ReactNodeViewProps, 'editor' | 'node' | 'getPos' | 'updateAttributes'> {
  sceneId: string;
  beatId: string;
}

/** The controls below the text of a beat: the form, or the progress while prose is written. */
export function BeatControls(props: BeatControlsProps) {
  const { sceneId, beatId } = props;
  const key = beatKey(sceneId, beatId);
  const run = useRun(key);
  const beat = useBeat(props);
  const activeRun = run && run.phase !== 'failed' ? run : null;
  return activeRun ? (
    <RunningBeat state={activeRun} beat={beat} />
  ) : (
    <BeatForm error={run?.error ?? null} beat={beat} />
  );
}
