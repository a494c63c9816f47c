/*
 * Shows the labels of a scene as chips and offers the remaining ones in a menu. Neither part
 * stores an assignment: chips and menu items report to the handlers they are given, and the
 * changed list comes back through the props. The menu leaves out what is already assigned, so a
 * chosen label disappears from it while the menu stays open for the next choice.
 */
import LabelOutlined from '@mui/icons-material/LabelOutlined';
import { Chip, Divider, ListItemIcon, ListSubheader, MenuItem } from '@mui/material';
import { getContrastRatio } from '@mui/material/styles';
import type { ReactNode } from 'react';
import { useLocaleState } from 'react-admin';
import { useNavigate } from 'react-router';
import { isLabelColor, type Label } from '#shared/records/labels';
import { useTexts } from '../i18n/use-texts';
import { focusAfterDeletion } from '../kit/keys/focus-after-deletion';
import { type MenuState, useMenu } from '../kit/lists/menu';
import { ColorSwatch } from '../kit/look/ColorSwatch';
import { colorPalette } from '../kit/look/label-colors';
import { useWholeList } from '../kit/records/whole-list';
import { SceneChoicesButton, SceneChoicesMenu } from './SceneChoicesMenu';

interface SceneLabelChipsProps {
  labels?: readonly Label[];
  handleDeleteLabel: (labelId: string) => void;
  children?: ReactNode;
}

export function SceneLabelChips({ labels = [], handleDeleteLabel, children }: SceneLabelChipsProps) {
  const translate = useTexts();
  return (
    <>
      {labels.map(({ id, label, color }) => (
        <Chip
          key={id}
          size="small"
          label={label || translate('novels.labelMenu.untitled')}
          onDelete={() => {
            // This comes first, while the chip still has its place on the page. Afterwards the
            // focused element would be gone.
            focusAfterDeletion();
            handleDeleteLabel(id);
          }}
          sx={{
            borderRadius: 2,
            ...(isLabelColor(color) && {
              backgroundColor: colorPalette[color].backgroundColor,
              color: readableOn(colorPalette[color].backgroundColor),
            }),
          }}
        />
      ))}
      {children}
    </>
  );
}

/**
 * `readableOn` relies on this order, the light color before the dark one.
 */
const textColors = ['#ffffff', '#171717'];

/**
 * Picks the text color with the higher contrast; a tie goes to the dark one. On a white
 * background, white has a ratio of 1 and the dark color almost 18, so the text is dark.
 */
function readableOn(background: string): string {
  const [white, black] = textColors.map((color) => getContrastRatio(color, background));
  return white! > black! ? textColors[0]! : textColors[1]!;
}

interface SceneLabelMenuProps {
  assignedLabels?: readonly Label[];
  onAdd: (label: Label) => void;
  novelId: string;
}

/**
 * Compares by id, so labels that share a text stay separate. While the labels load, `free` is
 * empty, and only `isLoading` tells this apart from having none left.
 */
function useFreeLabels(assigned: readonly Label[] = []) {
  const { data: labels, isLoading } = useWholeList('labels');
  const free = labels?.filter(({ id }) => !assigned.some((label) => label.id === id)) ?? [];
  return { free, isLoading };
}

/**
 * The inner menu exists only while it is open, so the labels are not read for a closed one.
 */
export function SceneLabelMenu(props: SceneLabelMenuProps) {
  const menu = useMenu();
  return (
    <>
      <SceneChoicesButton texts="labelMenu" startIcon={<LabelOutlined />} {...menu.button} />
      {menu.props.open && <LabelsMenu {...props} menu={menu} />}
    </>
  );
}

type LabelsMenuProps = SceneLabelMenuProps & { menu: MenuState };

function LabelsMenu({ assignedLabels, onAdd, novelId, menu }: LabelsMenuProps) {
  const text = useTexts('novels.labelMenu');
  const navigate = useNavigate();
  const [locale] = useLocaleState();
  const { free, isLoading } = useFreeLabels(assignedLabels);
  return (
    <SceneChoicesMenu {...menu.props}>
      {isLoading && <MenuItem disabled>{text('loading')}</MenuItem>}
      {groupLabels(free, locale).flatMap(({ name, members }, index) => [
        index > 0 && <Divider key={`${name}:divider`} />,
        name && (
          <ListSubheader key={`${name}:name`} sx={{ lineHeight: 2.4 }}>
            {name}
          </ListSubheader>
        ),
        ...members.map(({ shortName, ...label }) => (
          <MenuItem
            key={label.id}
            aria-label={text('assignLabelAria_action_command', { label: label.label })}
            onClick={({ currentTarget }) => {
              // The item vanishes once its label is assigned, so the focus needs a new place. The
              // call must come before `onAdd`.
              focusAfterDeletion(currentTarget);
              // `shortName` has been split off above, so the handler gets the label without this
              // display field.
              onAdd(label);
            }}
          >
            <ListItemIcon>
              {label.color && <ColorSwatch color={label.color} sx={{ width: 16, height: 16 }} />}
            </ListItemIcon>
            {shortName || text('untitled')}
          </MenuItem>
        )),
      ])}
      {(isLoading || free.length > 0) && <Divider />}
      <MenuItem
        onClick={() => {
          // Choosing a label leaves the menu open, but this item leads to another page, so it
          // closes the menu itself.
          menu.close();
          navigate(`/novels/${novelId}/settings/labels`);
        }}
      >
        {text('manageLabels_action_command')}
      </MenuItem>
    </SceneChoicesMenu>
  );
}

/** Groups labels by their prefix: "Mood:Dark" is "Dark" in the group "Mood". Labels without a group come first. */
function groupLabels(labels: readonly Label[], locale: string) {
  const { compare } = new Intl.Collator(locale);
  const groups = new Map<string, (Label & { shortName: string })[]>();
  // Sorting before grouping also orders the members of each group, because they are added in this
  // sequence.
  for (const label of labels.toSorted((one, other) => compare(one.label, other.label))) {
    // Without a colon `second` is undefined: "Dark" goes to the group with the empty name and
    // keeps its whole text. "Mood:" has an empty second part instead, so it stays in "Mood" and
    // the menu shows it as untitled.
    const [first = '', second] = label.label.split(':');
    const name = second === undefined ? '' : first;
    groups.set(name, [...(groups.get(name) ?? []), { ...label, shortName: (second ?? first).trim() }]);
  }
  // The empty name sorts before the others, which puts the labels without a group at the top.
  return [...groups]
    .map(([name, members]) => ({ name, members }))
    .sort((one, other) => compare(one.name, other.name));
}
