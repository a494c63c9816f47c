import { useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import { useNotify } from 'react-admin';
import { createPath, type NavigateOptions, useBlocker, useLocation, useNavigate } from 'react-router';
import { bridge } from '../bridge';
import { messageOf } from '../errors';
import { returnToWriting, takeReturnMode } from '../keys/focus-new-field';
import { afterKeys, isTaskRunning } from '../keys/key-queue';
import { beginPageChange, endPageChange } from '../keys/page-change';
import { useWindowListeners } from '../window-events';
import { useSavingRegister } from './SavingStatusProvider';

/**
 * Delays leaving the page and closing the window until everything is saved. If a save fails, the page stays open. Keys that
 * are pressed meanwhile wait for the next page.
 */
export function UnsavedChangesGuard() {
  const saveBeforeLeaving = useSaveBeforeLeaving();
  const register = useSavingRegister();
  useNavigationBlocker(saveBeforeLeaving, () => register.globalStatus === 'saved');
  usePlainLinks();
  useEffect(
    () =>
      bridge.windowControls.onCloseRequest(async () => {
        const { confirmClose, declineClose } = bridge.windowControls;
        // Keys that wait for an undo are typed first, so that they are saved too.
        await new Promise<void>(afterKeys);
        await ((await saveBeforeLeaving()) ? confirmClose() : declineClose());
      }),
    [saveBeforeLeaving],
  );
  return null;
}

/** Returns a function that saves the page and tells whether that succeeded. Calls during a save share its result. */
function useSaveBeforeLeaving() {
  const register = useSavingRegister();
  const notify = useNotify();
  const attempt = useRef<Promise<boolean>>(undefined);
  return useCallback(() => {
    attempt.current ??= register
      .ensureSaved({ onlyPresent: true })
      .then(
        () => true,
        (reason) => {
          notify(messageOf(reason) || 'Failed to save changes.', { type: 'warning' });
          return false;
        },
      )
      .finally(() => {
        attempt.current = undefined;
      });
    return attempt.current;
  }, [register, notify]);
}

/** The address that the writer last asked for. Components render there later, or never if the writer changes course. */
let lastTarget: string | undefined;

/**
 * Returns a function that tells whether the writer stays on this page. Ask it before a page changes its own address.
 */
export function useIsStaying(): () => boolean {
  const address = createPath(useLocation());
  const currentAddress = useRef(address);
  useLayoutEffect(() => {
    currentAddress.current = address;
  });
  return useCallback(() => !lastTarget || lastTarget === currentAddress.current, []);
}

/** Counts the navigations, so that a late one can tell whether it is still the latest. */
let navigations = 0;

/** Navigates to a path that is still being looked up, unless the writer goes elsewhere in the meantime. */
export function useLateNavigate() {
  const navigate = useNavigate();
  return useCallback(
    async (laterPath: Promise<string>, options?: NavigateOptions) => {
      navigations += 1;
      const navigation = navigations;
      const path = await laterPath;
      // In the click itself, React would run all effects of the new page before it appears.
      await new Promise((resolve) => setTimeout(resolve));
      if (navigation === navigations) navigate(path, options);
    },
    [navigate],
  );
}

/** The screen of an address. Addresses that differ only after it are views of the same screen. */
const screenOf = (pathname: string) => pathname.split('/', 4).join('/');

const isManuscript = (pathname: string) => /^\/novels\/[^/]+\/manuscript\b/.test(pathname);

/**
 * Asks `mayLeave` before every navigation, unless `isSaved` says that nothing has to be saved. If the answer is false,
 * the writer stays on the page.
 */
function useNavigationBlocker(mayLeave: () => Promise<boolean>, isSaved: () => boolean) {
  const location = useLocation();
  // biome-ignore lint/correctness/useExhaustiveDependencies: every location is an arrival
  useEffect(() => endPageChange, [location]);
  /** Resolves when keys that were pressed during an undo have been typed. They belong to the page that is left. */
  const earlierKeys = useRef(Promise.resolve());
  const blocker = useBlocker(({ currentLocation, nextLocation, historyAction }) => {
    lastTarget = createPath(nextLocation);
    // Pages replace their own address, for example to add what they have selected. The writer has gone nowhere then.
    if (historyAction !== 'REPLACE') navigations += 1;
    const leavesScreen = screenOf(currentLocation.pathname) !== screenOf(nextLocation.pathname);
    const opensManuscript = isManuscript(nextLocation.pathname);
    if (opensManuscript && historyAction === 'POP') returnToWriting('history');
    // The writer may leave before the manuscript has appeared. Once the mode is taken, no more keys wait for it.
    if (!opensManuscript && historyAction !== 'REPLACE') takeReturnMode();
    // The writer may choose a chapter while a save is slow, and then open a menu. If the page waited for the save, it
    // would close that menu. All chapters are on the same page, so nothing has to be saved first.
    const keepsTexts = !leavesScreen && opensManuscript;
    const mayGoAtOnce = (keepsTexts || isSaved()) && !isTaskRunning();
    earlierKeys.current =
      leavesScreen && historyAction !== 'REPLACE' ? beginPageChange() : new Promise(afterKeys);
    if (mayGoAtOnce) return false;
    // A screen may redirect to its first tab. It shows nothing itself, so there is nothing to save.
    if (historyAction === 'REPLACE' && nextLocation.pathname.startsWith(`${currentLocation.pathname}/`))
      return false;
    return createPath(currentLocation) !== lastTarget;
  });
  useEffect(() => {
    if (blocker.state !== 'blocked') return;
    let isWaiting = true;
    earlierKeys.current.then(mayLeave).then((mayGo) => {
      // The writer may have gone to another page during the save.
      if (!isWaiting || createPath(blocker.location) !== lastTarget) return;
      if (mayGo) blocker.proceed();
      else {
        lastTarget = undefined;
        blocker.reset();
        endPageChange();
      }
    });
    return () => {
      isWaiting = false;
    };
  }, [blocker, mayLeave]);
}

/**
 * Sends clicks on plain links through the router. Otherwise they would change the address without asking the blocker.
 */
function usePlainLinks() {
  const navigate = useNavigate();
  useWindowListeners({
    click(event) {
      const { button, metaKey, ctrlKey, altKey, shiftKey } = event;
      if (event.defaultPrevented || button !== 0 || metaKey || ctrlKey || altKey || shiftKey) return false;
      const link = event.target instanceof Element ? event.target.closest('a[href]') : null;
      const address = link?.getAttribute('href') ?? '';
      const target = link?.getAttribute('target') ?? '_self';
      if (!address.startsWith('#/') || address === window.location.hash || target !== '_self') return false;
      navigate(address.slice(1));
      return true;
    },
  });
}
