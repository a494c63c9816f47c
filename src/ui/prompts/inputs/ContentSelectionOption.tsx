/*
 * Shows one kind of content as a folding section with a toggle and, where the kind has them,
 * further settings inside. Two tables keyed by kind pick the icon and the component for those
 * settings. No state is kept here: the current `scope` comes in, and an edit goes out through
 * `onChange` as a whole new scope with the untouched fields copied over. The controls change only
 * once the caller passes that scope back in.
 */
import AutoStories from '@mui/icons-material/AutoStoriesOutlined';
import Label from '@mui/icons-material/LabelOutlined';
import MenuBook from '@mui/icons-material/MenuBookOutlined';
import StickyNote from '@mui/icons-material/StickyNote2Outlined';
import Theaters from '@mui/icons-material/TheatersOutlined';
import {
  Checkbox,
  FormControlLabel,
  FormGroup,
  FormHelperText,
  type SvgIcon,
  Typography,
} from '@mui/material';
import { LoreEntryType } from '#shared/records/lore';
import { useTexts } from '../../i18n/use-texts';
import { ChoiceButtons } from '../../kit/fields/ChoiceButtons';
import type { ContentScope, PromptScopeKind } from '../input-settings';
import { FoldingSection } from './FoldingSection';

interface ContentSelectionOptionProps {
  kind: PromptScopeKind;
  scope: ContentScope;
  onChange: (scope: ContentScope) => void;
}

const icons: Record<PromptScopeKind, typeof SvgIcon> = {
  full_novel: MenuBook,
  act: MenuBook,
  chapter: MenuBook,
  scene: Theaters,
  note: StickyNote,
  lore_entry: AutoStories,
  label: Label,
};

/**
 * The components in `details` are function declarations further down. They are hoisted, so the
 * table can name them while the module loads; as `const` arrow functions they would throw there.
 */
type Details = (props: Omit<ContentSelectionOptionProps, 'kind'>) => React.JSX.Element;

/** Further settings for some kinds of content. */
const details: Partial<Record<PromptScopeKind, Details>> = {
  full_novel: NovelDetails,
  act: PartDetails,
  chapter: PartDetails,
  scene: PartDetails,
  lore_entry: LoreDetails,
};

/** The settings for one kind of content that an input can accept. */
export function ContentSelectionOption({ kind, scope, onChange }: ContentSelectionOptionProps) {
  const text = useTexts('prompts.inputContentSelectionSettings');
  const Icon = icons[kind];
  // Undefined for `note` and `label`, whose sections stay without contents. A change made in the
  // details is passed on with `enabled: true`.
  const Detailed = details[kind];
  const name = text(`kinds.${kind}`);
  // Only kinds with the full text or summary choice get a summary in the title, and only while
  // they are on. Otherwise this is falsy and nothing is rendered.
  const summary = scope.enabled && Detailed === PartDetails && text(treatAsKey(scope));
  return (
    <FoldingSection
      toggle={{
        label: name,
        isOn: scope.enabled === true,
        // Spreading `scope` keeps the other settings of a kind that is switched off, so they are
        // still there when it is switched on again.
        onChange: (enabled) => onChange({ ...scope, enabled }),
      }}
      title={
        <>
          <Icon fontSize="small" color="action" />
          {name}
          {summary && (
            <Typography component="span" variant="body2" color="text.secondary" sx={{ ml: 'auto' }}>
              {summary}
            </Typography>
          )}
        </>
      }
    >
      {Detailed && <Detailed scope={scope} onChange={(changed) => onChange({ ...changed, enabled: true })} />}
    </FoldingSection>
  );
}

/**
 * A scope without `treatAs` counts as full text, the same default that `PartDetails` selects.
 */
const treatAsKey = ({ treatAs }: ContentScope) =>
  treatAs === 'summary_outline' ? 'summaryOutline' : 'fullText';

/**
 * `choices` maps a field of the scope to its text key, which can differ: `allowOutline` is
 * labelled by `allowFullOutline` and explained by `allowFullOutlineHelperText`.
 */
function NovelDetails({ scope, onChange }: Parameters<Details>[0]) {
  const text = useTexts('prompts.inputContentSelectionSettings');
  const choices = { allowOutline: 'allowFullOutline', allowFullText: 'allowFullText' } as const;
  return (
    <>
      {Object.entries(choices).map(([field, label]) => (
        <FormGroup key={field}>
          <FormControlLabel
            disabled={!scope.enabled}
            control={
              <Checkbox
                size="small"
                checked={scope[field as keyof typeof choices] === true}
                onChange={(event) => onChange({ ...scope, [field]: event.target.checked })}
              />
            }
            label={text(label)}
          />
          <FormHelperText sx={{ mt: 0, ml: 4 }}>{text(`${label}HelperText`)}</FormHelperText>
        </FormGroup>
      ))}
    </>
  );
}

function PartDetails({ scope, onChange }: Parameters<Details>[0]) {
  const text = useTexts('prompts.inputContentSelectionSettings');
  return (
    <ChoiceButtons
      options={['full_text', 'summary_outline']}
      labelOf={(treatAs) => text(treatAsKey({ treatAs }))}
      disabled={!scope.enabled}
      value={scope.treatAs ?? 'full_text'}
      onChange={(treatAs) => onChange({ ...scope, treatAs })}
    />
  );
}

function LoreDetails({ scope, onChange }: Parameters<Details>[0]) {
  const translate = useTexts();
  const { allowedEntryTypes = [] } = scope;
  // Builds a new list and leaves the one in `scope` as it is. With `['a']`, toggling `b` gives
  // `['a', 'b']`, and toggling `a` then gives `['b']`. Stored types without a checkbox are kept.
  const toggle = (type: string) =>
    onChange({
      ...scope,
      allowedEntryTypes: allowedEntryTypes.includes(type)
        ? allowedEntryTypes.filter((other) => other !== type)
        : [...allowedEntryTypes, type],
    });
  return (
    <FormGroup sx={{ display: 'grid', gridTemplateColumns: '1fr 1fr' }}>
      {LoreEntryType.options.map((type) => (
        <FormControlLabel
          key={type}
          disabled={!scope.enabled}
          control={
            <Checkbox size="small" checked={allowedEntryTypes.includes(type)} onChange={() => toggle(type)} />
          }
          label={translate(`prompts.contentSelectionMenu.types.${type}`)}
        />
      ))}
    </FormGroup>
  );
}
