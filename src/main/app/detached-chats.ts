import type { DesktopWindow, Page, WindowOptions } from '#host';
import * as channels from '#shared/channels/index';
import { sendToWindow } from './broadcast';
import type { Router } from './router';
import type { ProgramWindows } from './windows';

const CHAT_WINDOW: WindowOptions = { width: 1000, height: 820, minWidth: 400, minHeight: 400 };

/** The time after which the window of a merged chat closes without the main page's answer, in milliseconds. */
const LONGEST_MERGE_MS = 5000;

/** The data of a chat that its window needs. */
export interface ShownConversation {
  id: string;
  novelId: string | null;
  title: string | null;
}

/** Chats that are open in their own windows. */
export class DetachedChats {
  private readonly detached = new Map<string, DesktopWindow>();
  private readonly openings = new Map<string, Promise<unknown>>();
  /** Chats that move to the main window. Their own windows are still closing. */
  private readonly merging = new Set<string>();
  private readonly shownChats = new Map<Page, readonly string[]>();

  constructor(private readonly windows: ProgramWindows) {}

  get detachedConversationIds(): string[] {
    return [...this.detached.keys()];
  }

  async openDetachedChatWindow(chat: ShownConversation, branchId?: string | null) {
    const pending = this.openings.get(chat.id);
    if (pending) await pending;
    const route = chatRoute(chat, branchId);
    const detachedWindow = this.detached.get(chat.id);
    if (detachedWindow) {
      if (branchId && detachedWindow.route !== route) await detachedWindow.go(route);
      return detachedWindow.focus();
    }
    const opening = this.openChat(chat, route).finally(() => this.openings.delete(chat.id));
    this.openings.set(chat.id, opening);
    await opening;
  }

  private async openChat(chat: ShownConversation, route: string) {
    const window = await this.windows.open({ ...CHAT_WINDOW, route, title: chatTitle(chat) });
    // A window stays open until the program closes it.
    window.onCloseAsked(() => window.close());
    window.onGone(() => this.unbind(window));
    this.detached.set(chat.id, window);
    this.broadcastDetachedChats();
  }

  /** Called before a window shows another chat. Returns false when that chat is open in another window. */
  async rebindDetachedChatWindow(page: Page, chat: ShownConversation): Promise<boolean> {
    const window = this.windows.windowOf(page);
    if (!window || window === this.windows.main) return false;
    const detachedWindow = this.detached.get(chat.id);
    if (detachedWindow && detachedWindow !== window) {
      await detachedWindow.focus();
      return false;
    }
    for (const [id, chatWindow] of this.detached) if (chatWindow === window) this.detached.delete(id);
    this.detached.set(chat.id, window);
    this.showChatTitle(chat);
    this.broadcastDetachedChats();
    return true;
  }

  /** Returns false when the chat has no window of its own. */
  async closeDetachedChatWindow(conversationId: string): Promise<boolean> {
    const window = this.detached.get(conversationId);
    if (!window) return false;
    // The writer can type in the window until it is gone, which is later than the browser's answer.
    const gone = new Promise<void>((resolve) => window.onGone(resolve));
    // Their next letters are for the main window, which keeps them until it has the whole question.
    if (this.merging.has(conversationId)) await this.windows.main?.focus();
    await window.close();
    await gone;
    return true;
  }

  /** Closes the window of a chat that is about to be deleted. */
  async dropDetachedChat(conversationId: string) {
    const hadWindow = await this.closeDetachedChatWindow(conversationId);
    // All pages update their lists when they are notified. The closing of a window has done that already.
    if (!hadWindow) this.broadcastDetachedChats();
  }

  /** Stores which chats a page shows. */
  setShownChats(page: Page, conversationIds: readonly string[]) {
    if (!this.shownChats.has(page)) page.onGone(() => this.shownChats.delete(page));
    this.shownChats.set(page, conversationIds);
  }

  /** Finds the page in which a reply goes on when the page that asked for it has closed. */
  findPageShowing(conversationId: string): Page | undefined {
    if (this.merging.has(conversationId)) return this.windows.main;
    const readers = [...this.shownChats].filter(([, ids]) => ids.includes(conversationId));
    return readers.map(([page]) => page).find(({ isOpen }) => isOpen);
  }

  /** Moves a chat to the main window. The page there closes the chat's own window when it can take the writer's keys. */
  async mergeChatToMain({ id, novelId }: ShownConversation) {
    const ask = () =>
      sendToWindow(this.windows.main, channels.chat.onMergeRequest, { conversationId: id, novelId });
    // A new main window opens with the chat.
    const openMain = () => this.windows.createMainWindow(`/novels/${novelId}/manuscript?chat=${id}`);
    const window = this.detached.get(id);
    if (window) {
      this.merging.add(id);
      const giveUp = setTimeout(async () => {
        // The main window may still be opening. The program ends when its last window closes.
        await openMain();
        await this.closeDetachedChatWindow(id);
        // A page that was loading has missed the request, and gets it again.
        ask();
      }, LONGEST_MERGE_MS);
      window.onGone(() => {
        this.merging.delete(id);
        clearTimeout(giveUp);
      });
    }
    if (this.windows.main) ask();
    else await openMain();
  }

  showChatTitle(chat: ShownConversation) {
    const title = chatTitle(chat);
    if (title) this.detached.get(chat.id)?.setTitle(title);
  }

  private unbind(window: DesktopWindow) {
    for (const [id, chatWindow] of this.detached) {
      if (chatWindow !== window) continue;
      this.detached.delete(id);
      this.broadcastDetachedChats();
    }
  }

  private broadcastDetachedChats() {
    this.windows.broadcast(channels.chat.onWindowState, {
      detachedConversationIds: this.detachedConversationIds,
    });
  }
}

function chatRoute({ id, novelId }: ShownConversation, branchId?: string | null): string {
  const path = [novelId, id].flatMap((part) => (part ? [encodeURIComponent(part)] : [])).join('/');
  return `/chat-window/${path}${branchId ? `?branchId=${encodeURIComponent(branchId)}` : ''}`;
}

function chatTitle({ title }: ShownConversation): string | undefined {
  return title ? `Tamberlyn — ${title}` : undefined;
}

/** Serves the channels for detached chats. `find` loads a conversation. */
export function serveDetachedChats(
  router: Router,
  chats: DetachedChats,
  find: (id: string) => ShownConversation | null,
) {
  const { openDetached, rebindDetached, closeDetached, mergeToMain, listDetached, setShownChats } =
    channels.chat;
  const lookUp = (id?: string) => (id ? find(id) : null);

  router.answer(openDetached, async ({ conversationId, branchId }) => {
    const chat = lookUp(conversationId);
    if (chat) await chats.openDetachedChatWindow(chat, branchId);
    return { success: chat !== null };
  });
  router.answer(rebindDetached, async ({ conversationId }, caller) => {
    const chat = lookUp(conversationId);
    return { success: chat !== null && (await chats.rebindDetachedChatWindow(caller, chat)) };
  });
  router.answer(closeDetached, async ({ conversationId }) => ({
    success: await chats.closeDetachedChatWindow(conversationId),
  }));
  router.answer(mergeToMain, async ({ conversationId }) => {
    const chat = lookUp(conversationId);
    if (!chat?.novelId) return { success: false };
    await chats.mergeChatToMain(chat);
    return { success: true };
  });
  router.onMessage(setShownChats, ({ conversationIds }, caller) =>
    chats.setShownChats(caller, conversationIds),
  );
  router.answer(listDetached, () => ({ data: chats.detachedConversationIds }));
}
