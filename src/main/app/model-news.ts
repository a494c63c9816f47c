import * as channels from '#shared/channels/index';
import type { LlmProvidersChangedEvent } from '#shared/records/events';
import type { ChatSessionSelectionStore } from '../chat/session-selection';
import type { RecordChange } from '../records/record-changes';
import type { Broadcast } from './sending';

/** Tells the windows which connections and models have changed. The chat then chooses from those that are left. */
export function tellModelNews(
  changes: RecordChange[],
  broadcast: Broadcast,
  chatSelection: Pick<ChatSessionSelectionStore, 'revalidate'>,
): void {
  const events = changes.flatMap((change) => eventOf(change) ?? []);
  // A new order is a change of many connections.
  const different = new Map(events.map((event) => [JSON.stringify(event), event]));
  for (const event of different.values()) broadcast(channels.llmProviders.onChange, event);
  if (events.length || changes.some(({ record }) => record === 'prompt')) chatSelection.revalidate();
}

function eventOf({ record, action, id: providerId }: RecordChange): LlmProvidersChangedEvent | null {
  if (record === 'model_overrides') return { reason: 'model-overrides', providerId };
  if (record === 'model_availability') return { reason: 'model-availability', providerId };
  if (record !== 'connection') return null;
  return action === 'reordered' ? { reason: action } : { reason: action as 'updated', providerId };
}
