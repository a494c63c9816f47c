import { useState } from 'react';
import { part } from '../kit/parts';
import { StatePill } from '../models/StatePill';
import { useAiJobs } from './queue';

const AiJobsDrawer = part(() => import('./AiJobsDrawer'), 'AiJobsDrawer');

/** How the models stand, in the bar. It opens the list of all that they were asked. */
export function AppStateIndicator({ onOpenProviders }: { onOpenProviders: () => void }) {
  const { jobs } = useAiJobs();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <StatePill jobs={jobs} onClick={() => setOpen(true)} />
      <AiJobsDrawer open={isOpen} onClose={() => setOpen(false)} onOpenProviders={onOpenProviders} />
    </>
  );
}
