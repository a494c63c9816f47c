import { useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import { useNotify } from 'react-admin';
import { createPath, type NavigateOptions, useBlocker, useLocation, useNavigate } from 'react-router';
import { bridge } from '../bridge';
import { messageOf } from '../errors';
import { writeOnArrival } from '../keys/focus-new-field';
import { afterKeys, isTaskUnderWay } from '../keys/key-queue';
import { arrive, setOut } from '../keys/keys-during-page-change';
import { useSavingRegister } from './SavingStatusProvider';

/** Holds every way out of a page until its pending work is saved; when that fails, the page stays and says why. */
export function UnsavedChangesGuard() {
  const saveBeforeLeaving = useSaveBeforeLeaving();
  const { isAtRest } = useSavingRegister();
  useNavigationBlocker(saveBeforeLeaving, isAtRest);
  usePlainLinks();
  useEffect(
    () =>
      bridge.windowControls?.onCloseRequest(async () => {
        const { confirmClose, declineClose } = bridge.windowControls;
        await new Promise<void>(afterKeys);
        await ((await saveBeforeLeaving()) ? confirmClose() : declineClose());
      }),
    [saveBeforeLeaving],
  );
  return null;
}

/** One attempt at a time: whoever asks while it runs gets its answer. */
function useSaveBeforeLeaving() {
  const register = useSavingRegister();
  const notify = useNotify();
  const attempt = useRef<Promise<boolean>>(undefined);
  return useCallback(() => {
    attempt.current ??= register
      .ensureSaved()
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

/** Where the writer wants to go. They may change their mind before a component hears of it. */
let lastWish: string | undefined;

/** For a page that changes its own address after a while: false when the writer is on the way elsewhere. */
export function useIsStayingHere(): () => boolean {
  const address = createPath(useLocation());
  const here = useRef(address);
  useLayoutEffect(() => {
    here.current = address;
  });
  return useCallback(() => !lastWish || lastWish === here.current, []);
}

/** How often they have wanted to go somewhere. */
let wishes = 0;

/** For a way that takes a moment to find. Who has gone elsewhere meanwhile stays there. */
export function useLateNavigate() {
  const navigate = useNavigate();
  return async (way: Promise<string>, options?: NavigateOptions) => {
    wishes += 1;
    const wish = wishes;
    const path = await way;
    if (wish === wishes) navigate(path, options);
  };
}

/** Two addresses with the same beginning are views of one screen, where the writer goes on with what they are at. */
const screenOf = (pathname: string) => pathname.split('/', 4).join('/');

const isManuscript = (pathname: string) => /^\/novels\/[^/]+\/manuscript\b/.test(pathname);

/** Asks before the page goes to another location, by link, by code or by the history; `false` stays. */
export function useNavigationBlocker(mayLeave: () => Promise<boolean>, isFree: () => boolean) {
  const location = useLocation();
  // biome-ignore lint/correctness/useExhaustiveDependencies: every location is an arrival
  useEffect(() => arrive, [location]);
  /** Keys that wait for an undo are for the page that is left. */
  const typed = useRef(Promise.resolve());
  const blocker = useBlocker(({ currentLocation, nextLocation, historyAction }) => {
    lastWish = createPath(nextLocation);
    wishes += 1;
    const leavesScreen = screenOf(currentLocation.pathname) !== screenOf(nextLocation.pathname);
    if (leavesScreen && historyAction === 'POP' && isManuscript(nextLocation.pathname))
      writeOnArrival('pointer');
    const mayGoAtOnce = isFree() && !isTaskUnderWay();
    typed.current = leavesScreen && historyAction !== 'REPLACE' ? setOut() : new Promise(afterKeys);
    if (mayGoAtOnce) return false;
    // A screen that leads on to its first tab has nothing to show by itself.
    if (historyAction === 'REPLACE' && nextLocation.pathname.startsWith(`${currentLocation.pathname}/`))
      return false;
    return (['pathname', 'search', 'hash'] as const).some(
      (part) => currentLocation[part] !== nextLocation[part],
    );
  });
  useEffect(() => {
    if (blocker.state !== 'blocked') return;
    let isAsked = true;
    typed.current.then(mayLeave).then((mayGo) => {
      if (!isAsked || createPath(blocker.location) !== lastWish) return;
      if (mayGo) blocker.proceed();
      else {
        lastWish = undefined;
        blocker.reset();
        arrive();
      }
    });
    return () => {
      isAsked = false;
    };
  }, [blocker, mayLeave]);
}

/** Links that are not the router's own would change the address past the blocker. */
function usePlainLinks() {
  const navigate = useNavigate();
  useEffect(() => {
    const follow = (event: MouseEvent) => {
      const { button, metaKey, ctrlKey, altKey, shiftKey } = event;
      if (event.defaultPrevented || button !== 0 || metaKey || ctrlKey || altKey || shiftKey) return;
      const link = event.target instanceof Element ? event.target.closest('a[href]') : null;
      const address = link?.getAttribute('href') ?? '';
      const target = link?.getAttribute('target') ?? '_self';
      if (!address.startsWith('#/') || address === window.location.hash || target !== '_self') return;
      event.preventDefault();
      navigate(address.slice(1));
    };
    document.addEventListener('click', follow);
    return () => document.removeEventListener('click', follow);
  }, [navigate]);
}
