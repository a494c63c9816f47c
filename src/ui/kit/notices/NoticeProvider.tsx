import { type ReactNode, type Ref, useCallback, useImperativeHandle, useRef } from 'react';
import {
  AddNotificationContext,
  Notification,
  NotificationContextProvider,
  type NotificationPayload,
  useAddNotificationContext,
} from 'react-admin';

type AddNotice = (notice: NotificationPayload) => void;

/**
 * Shows the notices of the page. Their context is beside the page, not around it. When a context changes, React looks
 * through everything inside, which takes long in a large manuscript.
 */
export function NoticeProvider({ children }: { children: ReactNode }) {
  const list = useRef<AddNotice>(null);
  const add = useCallback<AddNotice>((notice) => list.current?.(notice), []);
  return (
    <AddNotificationContext value={add}>
      {children}
      <NotificationContextProvider>
        <NoticeList ref={list} />
      </NotificationContextProvider>
    </AddNotificationContext>
  );
}

function NoticeList({ ref }: { ref: Ref<AddNotice> }) {
  const add = useAddNotificationContext();
  useImperativeHandle(ref, () => add, [add]);
  return <Notification />;
}
