import { Radio, RadioGroup } from '@mui/material';
import { useTranslate } from 'react-admin';
import type { LoreAiVisibility } from '#shared/records/lore';
import { LabeledField } from '../kit/fields/LabeledField';
import { Described } from './Described';
import { visibilities } from './entry-types';
import { useEntryField } from './entry-writing';

/** When an entry is found in the text, and when a model hears of it. */
export function LoreTrackingTab() {
  const translate = useTranslate();
  const text = (key: string) => translate(`lore.entryDetail.tabTracking.${key}`);
  const visibility = useEntryField('aiVisibility');
  return (
    <LabeledField source="lore-visibility" staticLabel={text('visibility')}>
      <RadioGroup
        aria-label={text('aiContextInclusionSettings')}
        value={visibility.value}
        onChange={(_, chosen) => {
          visibility.change(chosen as LoreAiVisibility);
          visibility.flush().catch(() => undefined);
        }}
      >
        {visibilities.map((value) => (
          <Described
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
