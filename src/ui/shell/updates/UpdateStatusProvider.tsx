/*
 * Shares one update status, and the actions that change it, with all components below the
 * provider. The status fetched on mount and those pushed later both pass through `withStatus` into
 * a single state, from which `shownStatus` derives what consumers see. Starting or cancelling a
 * download changes that state before calling the bridge, so the screen answers at once.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react';
import type { UpdateStatus } from '#shared/records/windows';
import { bridge } from '../../kit/bridge';
import { initialUpdateState, noUpdate, shownStatus, withStatus } from './update-status';

interface Updates {
  status: UpdateStatus;
  isDownloading: boolean;
  /** Hides the notice about this version. */
  acknowledgeAvailable: () => void;
  actions: {
    download: () => Promise<void>;
    cancel: () => Promise<void>;
    quitAndInstall: () => Promise<void>;
  };
}

const doNothing = async () => {};

/**
 * Without a provider above them, consumers get an idle status and actions that do nothing.
 */
const UpdateStatusContext = createContext<Updates>({
  status: noUpdate,
  isDownloading: false,
  acknowledgeAvailable: () => {},
  actions: { download: doNothing, cancel: doNothing, quitAndInstall: doNothing },
});

export const useUpdateStatus = () => useContext(UpdateStatusContext);

export function UpdateStatusProvider({ children }: { children: ReactNode }) {
  return <UpdateStatusContext.Provider value={useUpdates()}>{children}</UpdateStatusContext.Provider>;
}

function useUpdates(): Updates {
  const [state, setState] = useState(initialUpdateState);

  useEffect(() => {
    const { updates } = bridge;
    const take = (status: UpdateStatus) => setState((current) => withStatus(current, status));
    // After a failure, the program reports the next status by itself.
    updates.getStatus().then(take, () => {});
    return updates.onStatus(take);
  }, []);

  return useMemo(
    () => ({
      status: shownStatus(state),
      isDownloading: state.isDownloading,
      // While no version is known this stores null, which `shownStatus` takes as nothing
      // postponed.
      acknowledgeAvailable: () =>
        setState((current) => ({ ...current, acknowledgedVersion: current.reported.latestVersion })),
      actions: {
        async download() {
          // The phase `downloading` makes `withStatus` set the flag that later check reports keep.
          setState((current) => withStatus(current, { ...current.reported, phase: 'downloading' }));
          await bridge.updates.download();
        },
        async cancel() {
          // With the flag cleared, an `available` report is shown as such again.
          setState((current) => ({ ...current, isDownloading: false }));
          await bridge.updates.cancel();
        },
        async quitAndInstall() {
          await bridge.updates.quitAndInstall();
        },
      },
    }),
    [state],
  );
}
