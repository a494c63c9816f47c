import type { DesktopWindow, Page, WindowOptions } from '#host';
import * as channels from '#shared/channels/index';
import type { Router } from './router';
import { sendToWindow } from './sending';
import type { ProgramWindows } from './windows';

const CHAT_WINDOW: WindowOptions = { width: 1000, height: 820, minWidth: 400, minHeight: 400 };

/** What a window shows of a conversation. */
export interface ShownConversation {
  id: string;
  novelId: string | null;
  title: string | null;
}

/** Chats that were taken out of the main window, each in a window of its own. */
export class DetachedChats {
  private readonly windows: ProgramWindows;
  private readonly detached = new Map<string, DesktopWindow>();
  private readonly openings = new Map<string, Promise<unknown>>();
  private readonly moving = new Set<string>();
  private readonly readers = new Map<Page, readonly string[]>();

  constructor(windows: ProgramWindows) {
    this.windows = windows;
  }

  get detachedConversationIds(): string[] {
    return [...this.detached.keys()];
  }

  async openDetachedChatWindow(chat: ShownConversation, branchId?: string | null) {
    const begun = this.openings.get(chat.id);
    if (begun) await begun;
    const route = chatRoute(chat, branchId);
    const shown = this.detached.get(chat.id);
    if (shown) {
      if (branchId && shown.route !== route) await shown.go(route);
      return shown.focus();
    }
    const opening = this.openChat(chat, route).finally(() => this.openings.delete(chat.id));
    this.openings.set(chat.id, opening);
    await opening;
  }

  private async openChat(chat: ShownConversation, route: string) {
    const window = await this.windows.open({ ...CHAT_WINDOW, route, title: chatTitle(chat) });
    window.onCloseAsked(() => window.close());
    window.onGone(() => this.unbind(window));
    this.detached.set(chat.id, window);
    this.announceChatWindows();
  }

  /** Shows another conversation in the window that asks. False when that one has a window of its own. */
  async rebindDetachedChatWindow(page: Page, chat: ShownConversation): Promise<boolean> {
    const window = this.windows.windowOf(page);
    if (!window || window === this.windows.main) return false;
    const shown = this.detached.get(chat.id);
    if (shown && shown !== window) {
      await shown.focus();
      return false;
    }
    for (const [id, bound] of this.detached) if (bound === window) this.detached.delete(id);
    this.detached.set(chat.id, window);
    this.showChatTitle(chat);
    this.announceChatWindows();
    return true;
  }

  /** False when the conversation has no window of its own. */
  async closeDetachedChatWindow(conversationId: string): Promise<boolean> {
    const window = this.detached.get(conversationId);
    if (!window) return false;
    this.unbind(window);
    await window.close();
    return true;
  }

  /** For a conversation that is about to be deleted. */
  async dropDetachedChat(conversationId: string) {
    const hadWindow = await this.closeDetachedChatWindow(conversationId);
    if (!hadWindow) this.announceChatWindows();
  }

  /** All chats that a page shows now. */
  noteReader(page: Page, conversationIds: readonly string[]) {
    if (!this.readers.has(page)) page.onGone(() => this.readers.delete(page));
    this.readers.set(page, conversationIds);
  }

  /** A page that shows the chat now, or in a moment. */
  readerOf(conversationId: string): Page | undefined {
    if (this.moving.has(conversationId)) return this.windows.main;
    const readers = [...this.readers].filter(([, ids]) => ids.includes(conversationId));
    return readers.map(([page]) => page).find(({ isOpen }) => isOpen);
  }

  /** The main window goes on with the chat. The last window to close would end the program: another is there before. */
  async mergeChatToMain({ id, novelId }: ShownConversation) {
    const { main } = this.windows;
    const window = this.detached.get(id);
    if (window) {
      this.moving.add(id);
      window.onGone(() => this.moving.delete(id));
      this.unbind(window);
    }
    if (!main) await this.windows.createMainWindow(`/novels/${novelId}/manuscript?chat=${id}`);
    await window?.close();
    await main?.focus();
    sendToWindow(main, channels.chat.onMergeRequest, { conversationId: id, novelId });
  }

  showChatTitle(chat: ShownConversation) {
    const title = chatTitle(chat);
    if (title) this.detached.get(chat.id)?.setTitle(title);
  }

  private unbind(window: DesktopWindow) {
    for (const [id, bound] of this.detached) {
      if (bound !== window) continue;
      this.detached.delete(id);
      this.announceChatWindows();
    }
  }

  private announceChatWindows() {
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

/** Chats that leave the main window and come back; `find` looks a conversation up. */
export function serveDetachedChats(
  router: Router,
  chats: DetachedChats,
  find: (id: string) => Promise<ShownConversation | null>,
) {
  const { openDetached, rebindDetached, closeDetached, mergeToMain, listDetached, read } = channels.chat;
  const lookUp = async (id?: string) => (id ? find(id) : null);

  router.answer(openDetached, async ({ conversationId, branchId }) => {
    const chat = await lookUp(conversationId);
    if (chat) await chats.openDetachedChatWindow(chat, branchId);
    return { success: chat !== null };
  });
  router.answer(rebindDetached, async ({ conversationId }, caller) => {
    const chat = await lookUp(conversationId);
    return { success: chat !== null && (await chats.rebindDetachedChatWindow(caller, chat)) };
  });
  router.answer(closeDetached, async ({ conversationId }) => ({
    success: await chats.closeDetachedChatWindow(conversationId),
  }));
  router.answer(mergeToMain, async ({ conversationId }) => {
    const chat = await lookUp(conversationId);
    if (!chat?.novelId) return { success: false };
    await chats.mergeChatToMain(chat);
    return { success: true };
  });
  router.hear(read, ({ conversationIds }, caller) => chats.noteReader(caller, conversationIds));
  router.answer(listDetached, () => ({ data: chats.detachedConversationIds }));
}
