/*
 * Answers requests for labels and languages, including their order in lists. Labels go straight to
 * their service, while languages pass through a small adapter that guards their removal.
 */
import * as channels from '#shared/channels/index';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerRecords } from './records';

export function registerLabels(router: Router, { labels }: Services): void {
  answerRecords(router, channels.labels, labels);
  router.answer(channels.labels.reorder, ({ orderedLabelIds }) => labels.reorder(orderedLabelIds));
}

export function registerLanguages(router: Router, { languages }: Services): void {
  answerRecords(router, channels.languages, {
    list: (params) => languages.list(params),
    getOne: (id) => languages.getOne(id),
    create: (input) => languages.create(input),
    update: (id, patch) => languages.update(id, patch),
    remove: (id) => {
      // A novel must not lose its language. The check comes first, so a refused removal changes
      // nothing and the page gets the error instead.
      if (languages.isInUse(id)) throw new Error('Language is in use by one or more novels.');
      return languages.remove(id);
    },
  });
  router.answer(channels.languages.reorder, ({ orderedLanguageIds }) =>
    languages.reorder(orderedLanguageIds),
  );
}
