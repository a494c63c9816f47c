/*
 * Lets the writer choose what goes into an exported novel and starts the export. The choices come
 * from three sources: the selected scenes and the layout are state of this page, and the section
 * colors come from useSectionColors. Nothing is sent while the writer chooses; start puts the
 * three together into one request for exportNovel. The smaller components below hold no choices of
 * their own but show the values they get and report changes upwards.
 */
import FileDownload from '@mui/icons-material/FileDownloadOutlined';
import {
  Alert,
  Box,
  Button,
  Card,
  Checkbox,
  CircularProgress,
  FormControlLabel,
  Radio,
  RadioGroup,
  Typography,
} from '@mui/material';
import { type ReactNode, useId, useMemo, useState } from 'react';
import { type ExportFormat, exportFormats, type NovelExportRequest } from '#shared/records/export';
import { LABEL_COLORS } from '#shared/records/labels';
import { useTexts } from '../../../i18n/use-texts';
import { ColorSwatch } from '../../../kit/look/ColorSwatch';
import { colorNames } from '../../../kit/look/label-colors';
import { useNovelEditor } from '../../../novel/NovelEditorProvider';
import { type NovelStructure, scenesOf } from '../../../novel/novel-structure';
import { usePartName } from '../../../novel/part-names';
import { ScenePicker } from './ScenePicker';
import { useSectionColors } from './section-colors';
import { storyParts } from './story-parts';
import { useExport } from './use-export';

/**
 * The part of the request that the form edits as plain options. Required removes the optional
 * marks, so that each option has a definite value to show. The novel, its scenes and the colors
 * are added in start.
 */
type Layout = Required<
  Pick<
    NovelExportRequest,
    'format' | 'includeProse' | 'includeActTitles' | 'includeSceneSubtitles' | 'sceneDivider'
  >
>;

/**
 * The layout is not stored, so these values apply again each time the page is mounted.
 */
const defaultLayout: Layout = {
  format: 'docx',
  includeProse: true,
  includeActTitles: true,
  includeSceneSubtitles: true,
  sceneDivider: 'asterisks',
};

/**
 * Pairs of value and label for OneOf. The label names only the first extension: a format called
 * "Text" with the extensions txt and text would read "Text (.txt)". Object.entries types its keys
 * as plain strings, hence the cast.
 */
const formats = Object.entries(exportFormats).map(
  ([format, { name, extensions }]) => [format as ExportFormat, `${name} (.${extensions[0]})`] as const,
);

/** The settings for exporting a novel as a file. */
export function NovelExportSettings() {
  const text = useTexts('novels.settings.export');
  // The novel has to be loaded before this component is rendered; with no structure, reading its
  // id below would throw.
  const novel = useNovelEditor().novelStructure!;
  const { selected, setSelected } = useSelectedScenes(novel);
  const sectionColors = useSectionColors(novel.id);
  const [layout, setLayout] = useState(defaultLayout);
  const { isExporting, exportNovel } = useExport();
  // Novels without acts get no option for act titles, and start turns the titles off for them.
  const hasActs = novel.structureMode === 'acts_chapters_scenes';
  // The changes are laid over the current layout, so a field passes just its own key and the rest
  // stays.
  const change = (changes: Partial<Layout>) => setLayout({ ...layout, ...changes });

  // The order of the keys matters. includeActTitles has to follow the spread, or the value in the
  // layout would win: it is true by default, even for a novel without acts, where the hidden
  // checkbox could not turn it off. The ids go out in the order of the story, since
  // useSelectedScenes filters the ordered list of scenes.
  const start = () =>
    exportNovel({
      novelId: novel.id,
      sceneIds: [...selected],
      includedSectionColors: sectionColors.colors,
      ...layout,
      includeActTitles: hasActs && layout.includeActTitles,
    });
  return (
    <Card
      component="section"
      variant="outlined"
      aria-label={text('exportYourData')}
      sx={{ p: { xs: 2, sm: 4 } }}
    >
      <Typography variant="h6" component="h2">
        {text('exportYourData')}
      </Typography>
      <Typography variant="body2" color="text.secondary">
        {text('exportDescription')}
      </Typography>
      <Alert severity="info" sx={{ mt: 2 }}>
        {text('plainParagraphs')}
      </Alert>
      <SceneChoice novel={novel} selected={selected} onSelect={setSelected} />
      <ColorChoice {...sectionColors} />
      <Box
        sx={{
          display: 'grid',
          columnGap: 4,
          gridTemplateColumns: 'repeat(auto-fit, minmax(min(240px, 100%), 1fr))',
        }}
      >
        <OneOf
          title={text('novelFileFormat')}
          options={formats}
          value={layout.format}
          onChange={(format) => change({ format })}
        />
        <OneOf
          title={text('sceneDivider')}
          options={[
            ['asterisks', text('asterisksDivider')],
            ['headings', text('headingsDivider')],
            ['none', text('noDivider')],
          ]}
          value={layout.sceneDivider}
          onChange={(sceneDivider) => change({ sceneDivider })}
        />
      </Box>
      <Group title={text('generalOptions')}>
        <Option
          label={text('exportProse')}
          isOn={layout.includeProse}
          onChange={(includeProse) => change({ includeProse })}
        />
        {hasActs && (
          <Option
            label={text('includeActTitles')}
            isOn={layout.includeActTitles}
            onChange={(includeActTitles) => change({ includeActTitles })}
          />
        )}
        <Option
          label={text('includeSceneSubtitles')}
          isOn={layout.includeSceneSubtitles}
          isDisabled={layout.sceneDivider === 'headings'}
          onChange={(includeSceneSubtitles) => change({ includeSceneSubtitles })}
        />
      </Group>
      <Button
        variant="contained"
        size="large"
        disabled={selected.size === 0 || !sectionColors.isRead}
        // A disabled button would lose the keyboard focus, so it is only marked as disabled.
        aria-disabled={isExporting}
        startIcon={isExporting ? <CircularProgress size={16} color="inherit" /> : <FileDownload />}
        onClick={() => isExporting || start()}
        // A long title takes several lines.
        sx={[{ mt: 4, height: 'auto', minHeight: 40 }, isExporting && { opacity: 0.6, cursor: 'default' }]}
      >
        {isExporting ? text('exporting') : text('exportNovelButton', { novelTitle: novel.title })}
      </Button>
      <Typography variant="body2" color="text.secondary" sx={{ mt: 1 }}>
        {text('filesSavedToDocuments')}
      </Typography>
    </Card>
  );
}

/** The selected scenes: at first all of them. Deleted scenes are left out. */
function useSelectedScenes(novel: NovelStructure) {
  // The scenes can change while the page is open, so the choice and the result are kept apart.
  // With scenes 1, 2 and 3 chosen, deleting 3 leaves 1 and 2 selected. A scene 4 that is added
  // later is not selected, because chosenIds is filled only once.
  const sceneIds = useMemo(() => scenesOf(novel).map(({ id }) => id), [novel]);
  const [chosenIds, setChosenIds] = useState<ReadonlySet<string>>(() => new Set(sceneIds));
  // The id of a deleted scene may remain in chosenIds, but it must not reach the request or the
  // count that SceneChoice compares. If the scene comes back under the same id, it is selected
  // again.
  const selected = useMemo(() => new Set(sceneIds.filter((id) => chosenIds.has(id))), [sceneIds, chosenIds]);
  return { selected, setSelected: setChosenIds };
}

/**
 * The id ties the visible title to the group, so that screen readers announce it. The action is a
 * button at the right of the title, which moves to a line of its own when space is short.
 */
function Group({ title, action, children }: { title: string; action?: ReactNode; children: ReactNode }) {
  const titleId = useId();
  return (
    <Box role="group" aria-labelledby={titleId} sx={{ mt: 3 }}>
      <Box
        sx={{
          display: 'flex',
          flexWrap: 'wrap',
          alignItems: 'center',
          justifyContent: 'space-between',
          minHeight: 40,
          '& > button': { whiteSpace: 'nowrap' },
        }}
      >
        <Typography id={titleId} variant="subtitle1" component="h3" sx={{ fontWeight: 600 }}>
          {title}
        </Typography>
        {action}
      </Box>
      {children}
    </Box>
  );
}

/**
 * The selection is read-only: a change is reported as a new set, which replaces the old one.
 */
interface SceneChoiceProps {
  novel: NovelStructure;
  selected: ReadonlySet<string>;
  onSelect: (selected: ReadonlySet<string>) => void;
}

function SceneChoice({ novel, selected, onSelect }: SceneChoiceProps) {
  const text = useTexts('novels.settings.export');
  const nameOf = usePartName();
  const sceneIds = scenesOf(novel).map(({ id }) => id);
  // Comparing the counts is enough, because selected never holds an id from outside the novel.
  // Without scenes, 0 equals 0 and the button would offer to clear, but it is disabled then.
  const hasAll = selected.size === sceneIds.length;
  return (
    <Group
      title={text('scenesToInclude')}
      action={
        <Button
          size="small"
          disabled={sceneIds.length === 0}
          onClick={() => onSelect(new Set(hasAll ? [] : sceneIds))}
        >
          {text(hasAll ? 'clearSelection' : 'selectAllScenes')}
        </Button>
      }
    >
      {sceneIds.length === 0 ? (
        <Typography color="text.secondary">{text('noScenesYet')}</Typography>
      ) : (
        <Box
          sx={{
            maxHeight: 360,
            overflowY: 'auto',
            px: 2,
            py: 1,
            border: 1,
            borderColor: 'divider',
            borderRadius: 1,
          }}
        >
          <ScenePicker parts={storyParts(novel, nameOf)} selected={selected} onSelect={onSelect} />
        </Box>
      )}
    </Group>
  );
}

/**
 * The choice is locked until the stored colors have been read, as a click before that would start
 * from a list that is not yet known. A click on a color builds the new list by filtering
 * LABEL_COLORS, which keeps the fixed order: with red, green and blue in it and blue chosen,
 * adding red gives red, blue.
 */
function ColorChoice({ colors, change, isRead }: ReturnType<typeof useSectionColors>) {
  const translate = useTexts();
  const text = useTexts('novels.settings.export');
  // The counts can stand for the lists as long as colors holds no duplicates, and filtering
  // LABEL_COLORS adds none.
  const hasAll = colors.length === LABEL_COLORS.length;
  return (
    <Group
      title={text('sectionColorsToInclude')}
      action={
        <Button size="small" disabled={!isRead} onClick={() => change(hasAll ? [] : [...LABEL_COLORS])}>
          {text(hasAll ? 'clearColorSelection' : 'selectAllColors')}
        </Button>
      }
    >
      <Typography variant="body2" color="text.secondary" sx={{ mb: 1 }}>
        {text('sectionColorsDescription')}
      </Typography>
      <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(150px, 1fr))' }}>
        {LABEL_COLORS.map((color) => (
          <Option
            key={color}
            isDisabled={!isRead}
            isOn={colors.includes(color)}
            onChange={(isOn) =>
              change(LABEL_COLORS.filter((other) => (other === color ? isOn : colors.includes(other))))
            }
            label={
              <Box component="span" sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
                <Box component="span" aria-hidden sx={{ display: 'flex' }}>
                  <ColorSwatch color={color} sx={{ width: 14, height: 14 }} />
                </Box>
                {translate(`system.colorPicker.names.${color}`, { _: colorNames[color] })}
              </Box>
            }
          />
        ))}
      </Box>
    </Group>
  );
}

/**
 * The label may be more than text, as for the colors, which show a swatch beside their name.
 */
interface OptionProps {
  label: ReactNode;
  isOn: boolean;
  isDisabled?: boolean;
  onChange: (isOn: boolean) => void;
}

/**
 * The checkbox is controlled: it changes its look only when the parent passes a new isOn.
 */
const Option = ({ label, isOn, isDisabled, onChange }: OptionProps) => (
  <FormControlLabel
    control={<Checkbox size="small" checked={isOn} onChange={(_, checked) => onChange(checked)} />}
    disabled={isDisabled}
    label={label}
    slotProps={{ typography: { variant: 'body2' } }}
  />
);

/**
 * Value is inferred from the options and the current value, so onChange hands back the exact
 * union, such as the format, and not just a string.
 */
interface OneOfProps<Value extends string> {
  title: string;
  /** Each value with its label. */
  options: (readonly [Value, string])[];
  value: Value;
  onChange: (value: Value) => void;
}

/**
 * RadioGroup reports the chosen value as a plain string. The cast holds because the radio buttons
 * take their values from the options. The values also serve as keys, so they must not repeat.
 */
function OneOf<Value extends string>({ title, options, value, onChange }: OneOfProps<Value>) {
  return (
    <Group title={title}>
      <RadioGroup aria-label={title} value={value} onChange={(_, chosen) => onChange(chosen as Value)}>
        {options.map(([option, label]) => (
          <FormControlLabel
            key={option}
            value={option}
            control={<Radio size="small" />}
            label={label}
            slotProps={{ typography: { variant: 'body2' } }}
          />
        ))}
      </RadioGroup>
    </Group>
  );
}
