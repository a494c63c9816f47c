/*
 * Offers the visibility choices as radio buttons and writes the chosen one to the open entry. The
 * order of the options comes from the visibilities list, and each value also serves as the key of
 * its label and, with "Description" added, of its explanation.
 */
import { Radio, RadioGroup } from '@mui/material';
import type { LoreAiVisibility } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { LabeledField } from '../kit/fields/LabeledField';
import { DescribedOption } from './DescribedOption';
import { useEntryField } from './entry-saving';
import { visibilities } from './entry-types';

/** The setting that decides when an entry is sent to models. */
export function LoreTrackingTab() {
  const text = useTexts('lore.entryDetail.tabTracking');
  const visibility = useEntryField('aiVisibility');
  return (
    <LabeledField source="lore-visibility" staticLabel={text('visibility')}>
      <RadioGroup
        aria-label={text('aiContextInclusionSettings')}
        value={visibility.value}
        onChange={(_, chosen) => {
          // The change has to come first, because saveNow takes no value. A choice is complete
          // with one click, so there is no further typing to wait for.
          visibility.change(chosen as LoreAiVisibility);
          visibility.saveNow();
        }}
      >
        {visibilities.map((value) => (
          <DescribedOption
            key={value}
            value={value}
            control={<Radio />}
            label={text(value)}
            description={text(`${value}Description`)}
          />
        ))}
      </RadioGroup>
    </LabeledField>
  );
}
