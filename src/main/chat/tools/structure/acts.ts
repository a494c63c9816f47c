/*
 * Gives the chat model tools to create, change, delete and reorder the acts of the active novel.
 * The checks come first: the structure mode, then the given ids against the active acts. Only
 * after that does a tool write through `call.acts`, so a refused call leaves the acts as they
 * were.
 */
import { z } from 'zod';
import { type EditingCall, editingTool, hasChange, requireConfirmation } from '../tool';
import { findActiveAct, listActiveActs, requireStructureMode, requireWholeOrder } from './novel';

const requireActs = (call: EditingCall) =>
  requireStructureMode(
    call,
    ['acts_chapters_scenes'],
    'Act operations require acts + chapters + scenes mode.',
  );

export const createAct = editingTool({
  name: 'create_act',
  description: 'Create a new act in the active novel.',
  input: z.object({ title: z.string().nullish(), numerate: z.boolean().default(true) }),
  run({ title, numerate }, call) {
    requireActs(call);
    const { novelId, options } = call;
    // A model may send null for a title it does not want to set. It is passed on as undefined, the
    // same as a title that was left out.
    return { act: call.acts.create({ novelId, title: title ?? undefined, numerate }, options) };
  },
});

export const updateAct = editingTool({
  name: 'update_act',
  description: 'Update an existing act in the active novel.',
  input: z
    .object({ id: z.string(), title: z.string().optional(), numerate: z.boolean().optional() })
    .refine(hasChange, 'At least one update field is required.'),
  run({ id, ...change }, call) {
    requireActs(call);
    // The result is dropped. The call is here for its check, which has to pass before the update.
    findActiveAct(call, id);
    return { act: call.acts.update(id, change, call.options) };
  },
});

export const deleteAct = editingTool({
  name: 'delete_act',
  description: 'Delete an act from the active novel. Requires confirm=true.',
  input: z.object({ id: z.string(), confirm: z.boolean().default(false) }),
  run({ id, confirm }, call) {
    // Comes before all lookups, so an unconfirmed call ends here whatever the id is.
    if (!confirm) requireConfirmation('delete act');
    requireActs(call);
    findActiveAct(call, id);
    return { act: call.acts.remove(id, call.options) };
  },
});

export const reorderActs = editingTool({
  name: 'reorder_acts',
  description: 'Reorder active acts by id for the active novel.',
  input: z.object({ actOrder: z.array(z.string()).min(1) }),
  run({ actOrder }, call) {
    requireActs(call);
    const errorMessage = 'actOrder must include all active acts exactly once.';
    // A partial order is refused: with active acts a, b and c, the order c, a lacks b.
    requireWholeOrder(actOrder, listActiveActs(call), errorMessage);
    return call.acts.reorder(call.novelId, actOrder, call.options);
  },
});
