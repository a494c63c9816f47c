import { setImmediate as nextTurn } from 'node:timers/promises';
import { ZodError } from 'zod';
import type { Page, PageHandler } from '#host';
import type { AnswerTo, Message, PayloadOf, Request, Stream } from '#shared/channels/define';
import { refuseTooDeep } from '#shared/documents/index';
import { GoneError } from '#shared/errors';
import { Signal } from '#shared/signal';
import { isDamageError } from '../storage/damage';
import { logger } from '../storage/logging';
import { describeDatabaseError } from './error-messages';

const log = logger.child('MAIN');

// biome-ignore lint/suspicious/noExplicitAny: every member's payload is checked where it is registered
type Handler = (payload: any, caller: Page) => unknown;

/** Passes the requests and messages of the pages to their handlers. */
export class Router implements PageHandler {
  private readonly requestHandlers = new Map<string, Handler>();
  private readonly messageHandlers = new Map<string, Handler>();
  /** Requests of a page that has loaded before the program was ready, by their channel. */
  private readonly earlyRequests = new Map<string, Signal>();
  private isComplete = false;
  /** Whether a request has found damage in the database. The next start checks the whole file then. */
  hasFoundDamage = false;

  /** `afterwards` does longer work that follows from a write. The reply waits for it. */
  // biome-ignore lint/suspicious/noExplicitAny: any request of the channel map
  answer<Member extends Request<any, any, any>>(
    member: Member,
    handler: (payload: PayloadOf<Member>, caller: Page) => AnswerTo<Member>,
    afterwards?: () => Promise<unknown>,
  ) {
    this.requestHandlers.set(member.channel, async (payload, caller) => {
      const answer = await handler(payload, caller);
      await afterwards?.();
      // The event about the change is sent before the reply, so that the page does not load the data twice.
      if ('writes' in member) await nextTurn();
      return answer;
    });
    this.resume(member.channel);
  }

  /** Called when all handlers are registered. A request without one fails from now on. */
  complete() {
    this.isComplete = true;
    for (const channel of this.earlyRequests.keys()) this.resume(channel);
  }

  private resume(channel: string) {
    this.earlyRequests.get(channel)?.emit();
    this.earlyRequests.delete(channel);
  }

  private async waitForHandler(channel: string) {
    if (this.isComplete) return;
    const registered = this.earlyRequests.get(channel) ?? new Signal();
    this.earlyRequests.set(channel, registered);
    await new Promise<void>((resolve) => registered.subscribe(resolve));
  }

  onMessage<Payload>(member: Message<Payload>, handler: (payload: Payload, caller: Page) => void): void;
  // biome-ignore lint/suspicious/noExplicitAny: the message that begins any streamed request
  onMessage<Payload>(member: Stream<any, any, any>, handler: (payload: Payload, caller: Page) => void): void;
  onMessage(member: { channel: string }, handler: Handler) {
    this.messageHandlers.set(member.channel, handler);
  }

  async handleRequest(channel: string, payload: unknown, caller: Page) {
    // A handler that exists is called at once, so that a write is done when this method returns its promise.
    if (!this.requestHandlers.has(channel)) await this.waitForHandler(channel);
    const handler = this.requestHandlers.get(channel);
    if (!handler) throw new Error(`No handler serves '${channel}'.`);
    try {
      refuseTooDeep(payload);
      return await handler(payload, caller);
    } catch (error) {
      log.warn(`Request failed: ${channel}`, error);
      this.hasFoundDamage ||= isDamageError(error);
      throw toReadableError(error);
    }
  }

  handleMessage(channel: string, payload: unknown, caller: Page) {
    try {
      refuseTooDeep(payload);
      this.messageHandlers.get(channel)?.(payload, caller);
    } catch (error) {
      log.warn(`Message failed: ${channel}`, error);
    }
  }
}

function toReadableError(error: unknown): unknown {
  if (isDamageError(error))
    return new Error(
      'The file that holds your novels is damaged. Start the program anew: it says what can be done.',
    );
  if ((error as { code?: string }).code === 'SQLITE_CONSTRAINT_FOREIGNKEY')
    return new GoneError('What this belongs to was deleted meanwhile.');
  const databaseError = describeDatabaseError(error);
  if (databaseError) return new Error(databaseError);
  return error instanceof ZodError ? new Error(formatIssues(error)) : error;
}

/** The reasons why a record was refused, as a text for the writer. */
const formatIssues = ({ issues }: ZodError) => [...new Set(issues.map(({ message }) => message))].join(' ');
