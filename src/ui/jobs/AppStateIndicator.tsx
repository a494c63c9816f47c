/*
 * Joins the status button to the drawer of jobs: a click opens it, and its own request closes it.
 */
import { useState } from 'react';
import { part } from '../kit/frame/lazy-parts';
import { AiStatusButton } from '../models/AiStatusButton';
import { useAiJobs } from './queue';

/**
 * Imported dynamically, so the drawer's code is not part of this module.
 */
const AiJobsDrawer = part(() => import('./AiJobsDrawer'), 'AiJobsDrawer');

export function AppStateIndicator({ onOpenProviders }: { onOpenProviders: () => void }) {
  const { jobs } = useAiJobs();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <AiStatusButton jobs={jobs} onClick={() => setOpen(true)} />
      <AiJobsDrawer open={isOpen} onClose={() => setOpen(false)} onOpenProviders={onOpenProviders} />
    </>
  );
}
