import { Radio, RadioGroup } from '@mui/material';
import { useTranslate } from 'react-admin';
import type { LoreAiVisibility } from '#shared/records/lore';
import { LabeledField } from '../kit/fields/LabeledField';
import { DescribedOption } from './DescribedOption';
import { useEntryField } from './entry-saving';
import { visibilities } from './entry-types';

/** The setting that decides when an entry is sent to models. */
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
