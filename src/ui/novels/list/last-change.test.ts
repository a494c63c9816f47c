/*
 * Checks the text for a novel's last change in English and Ukrainian against what Intl writes for
 * the same moment, and checks that an unknown time gives an empty text.
 */
import { describe, expect, it } from 'vitest';
import { createTexts } from '../../i18n';
import { formatLastChange } from './NovelViews';

describe.each(['en', 'uk'])('the last change of a novel (%s)', (language) => {
  const { translate } = createTexts(language);

  it('reads as this language writes a weekday and an hour', () => {
    const format = new Intl.DateTimeFormat(language, { weekday: 'long', hour: 'numeric', minute: 'numeric' });
    for (let day = 1; day <= 7; day += 1) {
      for (const hour of [0, 9, 11, 12, 13, 23]) {
        const time = new Date(2026, 2, day, hour, 5);
        // Intl may put a special space before AM or PM, so the expected text gets plain ones.
        const written = format.format(time).replace(/\s/g, ' ');
        expect(formatLastChange(time.toISOString(), translate)).toBe(written);
      }
    }
  });

  // An empty string makes an invalid Date, which Intl refuses with a RangeError.
  it('is nothing where no time is known', () => {
    expect(formatLastChange('', translate)).toBe('');
  });
});
