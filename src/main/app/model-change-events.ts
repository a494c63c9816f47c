import * as channels from '#shared/channels/index';
import type { LlmProvidersChangedEvent } from '#shared/records/events';
import type { ChatSessionSelectionStore } from '../chat/session-selection';
import type { RecordChange } from '../records/watch-records';
import type { Broadcast } from './broadcast';

/**
 * Notifies all windows of changed connections and models. The chat selects again if its choice is no longer available.
 */
export function broadcastModelChanges(
  changes: RecordChange[],
  broadcast: Broadcast,
  chatSelection: Pick<ChatSessionSelectionStore, 'revalidate'>,
): void {
  const events = changes.flatMap((change) => eventOf(change) ?? []);
  // A new order changes many connections, but is only one event.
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
