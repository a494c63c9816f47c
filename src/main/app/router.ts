import { setImmediate as nextTurn } from 'node:timers/promises';
import { ZodError } from 'zod';
import type { Answers, Page } from '#host';
import type { AnswerTo, Ask, PayloadOf, Stream, Tell } from '#shared/channels/define';
import { refuseTooDeep } from '#shared/documents/index';
import { GoneError } from '#shared/errors';
import { isDamageError } from '../storage/damage';
import { logger } from '../storage/logging';
import { whyNotKept } from './why-not';

const log = logger.child('MAIN');

// biome-ignore lint/suspicious/noExplicitAny: every member's payload is checked where it is registered
type Handler = (payload: any, caller: Page) => unknown;

/** Who serves what the pages ask and tell, by the members of the channel map. */
export class Router implements Answers {
  private readonly answering = new Map<string, Handler>();
  private readonly hearing = new Map<string, Handler>();
  /** The next start has to look through the database. */
  hasMetDamage = false;

  /** `afterwards`: for what a write brings about and takes longer; the answer waits for it. */
  // biome-ignore lint/suspicious/noExplicitAny: any request of the channel map
  answer<Member extends Ask<any, any, any>>(
    member: Member,
    handler: (payload: PayloadOf<Member>, caller: Page) => AnswerTo<Member>,
    afterwards?: () => Promise<unknown>,
  ) {
    this.answering.set(member.channel, async (payload, caller) => {
      const answer = await handler(payload, caller);
      await afterwards?.();
      // Who has the answer has heard the news of the change too, and need not read anything for a second time.
      if ('writes' in member) await nextTurn();
      return answer;
    });
  }

  hear<Payload>(member: Tell<Payload>, handler: (payload: Payload, caller: Page) => void): void;
  // biome-ignore lint/suspicious/noExplicitAny: the message that begins any streamed request
  hear<Payload>(member: Stream<any, any, any>, handler: (payload: Payload, caller: Page) => void): void;
  hear(member: { channel: string }, handler: Handler) {
    this.hearing.set(member.channel, handler);
  }

  async ask(channel: string, payload: unknown, caller: Page) {
    const handler = this.answering.get(channel);
    if (!handler) throw new Error(`No handler serves '${channel}'.`);
    try {
      refuseTooDeep(payload);
      return await handler(payload, caller);
    } catch (error) {
      log.warn(`Request failed: ${channel}`, error);
      this.hasMetDamage ||= isDamageError(error);
      throw forWriter(error);
    }
  }

  tell(channel: string, payload: unknown, caller: Page) {
    try {
      refuseTooDeep(payload);
      this.hearing.get(channel)?.(payload, caller);
    } catch (error) {
      log.warn(`Message failed: ${channel}`, error);
    }
  }
}

function forWriter(error: unknown): unknown {
  if (isDamageError(error))
    return new Error(
      'The file that holds your novels is damaged. Start the program anew: it says what can be done.',
    );
  if ((error as { code?: string }).code === 'SQLITE_CONSTRAINT_FOREIGNKEY')
    return new GoneError('What this belongs to was deleted meanwhile.');
  const whyNot = whyNotKept(error);
  if (whyNot) return new Error(whyNot);
  return error instanceof ZodError ? new Error(complaintsOf(error)) : error;
}

/** Why a record was refused, for the writer to read. */
const complaintsOf = ({ issues }: ZodError) => [...new Set(issues.map(({ message }) => message))].join(' ');
