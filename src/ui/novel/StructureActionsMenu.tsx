/*
 * Offers the actions for a part of the novel behind one button, with side menus for summarizing
 * and rewriting a scene. The outer component holds what must outlast the open menu, which is the
 * menu state and the question before a deletion. The inner one is mounted only while the menu is
 * open and builds its items from the props that are present. Each choice goes through
 * `menu.choose`, and the work itself is left to the handlers of the caller.
 */
import MoreHoriz from '@mui/icons-material/MoreHoriz';
import Tune from '@mui/icons-material/Tune';
import {
  Button,
  CircularProgress,
  Divider,
  IconButton,
  ListItemIcon,
  ListItemText,
  Menu,
  MenuItem,
} from '@mui/material';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { useTexts } from '../i18n/use-texts';
import { type MenuState, useMenu } from '../kit/lists/menu';
import { SideMenuItem } from '../kit/lists/SideMenuItem';
import { type SideMenus, useSideMenus } from '../kit/lists/side-menus';
import { DeletionDialog } from '../kit/notices/DeletionDialog';
import type { RewriteRequest } from '../kit/window-events';

/**
 * Of this, the menu shows the name and the first model; `description` is not displayed here.
 */
interface SummarizationPrompt {
  id: string;
  name: string;
  description?: string | null;
  /** The models in the order of the prompt. The first one is used. */
  models: { id: string; name?: string | null; connectionId: string; modelId?: string | null }[];
}

export interface StructureActionsMenuProps {
  onCopy: () => void;
  /** Called after the writer has confirmed it. */
  onDelete: () => void;
  renderAs?: 'button' | 'icon';
  /** The name of the part for screen readers, such as "Act: The Weir". */
  ariaLabelPrefix?: string;
  /** The name in the question before the deletion; by default `ariaLabelPrefix`. */
  name?: string;
  /**
   * Three cases count here: undefined hides the item, null offers to add a subtitle, and any
   * string, even an empty one, offers to remove it. The item also needs `onToggleSubtitle`.
   */
  subtitle?: string | null;
  onToggleSubtitle?: () => void;
  onCustomizePov?: () => void;
  onCompareRevisions?: () => void;
  onSaveVersion?: () => void;
  summarizeSceneOptions?: {
    prompts: SummarizationPrompt[];
    promptsLoading: boolean;
    isGenerating: boolean;
    /** `modelKey` is the connection and the model, joined by a colon. */
    onGenerate: (promptId: string, modelKey?: string) => void;
  };
  /**
   * If this is missing, there is no rewrite item at all. With `enabled` false the item stays
   * visible but disabled, and shows `disabledReason` as its detail.
   */
  rewriteSceneOptions?: {
    enabled: boolean;
    disabledReason?: string;
    isRunning: boolean;
    onRewrite: (mode: RewriteRequest['mode']) => void;
  };
}

/** The menu "Actions" of an act, a chapter or a scene. It contains only the actions that have a handler. */
export function StructureActionsMenu(props: StructureActionsMenuProps) {
  const { renderAs = 'button', ariaLabelPrefix = 'Item' } = props;
  const text = useTexts('novels.actionsMenu');
  const menu = useMenu();
  // This state lives here and not in `ActionsMenu`, which is unmounted as soon as the menu closes.
  // The dialog would vanish with it.
  const [isAsking, setAsking] = useState(false);
  const title = text('title');
  const name = `${ariaLabelPrefix} ${title}`;
  return (
    <>
      {renderAs === 'button' ? (
        <Button size="small" color="inherit" startIcon={<MoreHoriz />} aria-label={name} {...menu.button}>
          {title}
        </Button>
      ) : (
        <IconButton size="small" aria-label={name} {...menu.button}>
          <MoreHoriz fontSize="small" />
        </IconButton>
      )}
      {menu.props.open && <ActionsMenu {...props} menu={menu} onDelete={() => setAsking(true)} />}
      {isAsking && (
        <DeletionDialog
          subject={props.name ?? props.ariaLabelPrefix}
          question={text('deleteConfirmation')}
          action={text('delete_action_command')}
          onDelete={props.onDelete}
          onClose={() => setAsking(false)}
        />
      )}
    </>
  );
}

/**
 * The `onDelete` that arrives here is not the caller's: it only opens the question. The caller's
 * own handler is passed to the dialog alone, so no item of this menu can delete directly.
 */
function ActionsMenu({ menu, ...props }: StructureActionsMenuProps & { menu: MenuState }) {
  const text = useTexts('novels.actionsMenu');
  const { onCustomizePov, subtitle, onToggleSubtitle, onCompareRevisions, onSaveVersion } = props;
  // Both side menus get this one object, so they share their state, and their items can act on the
  // main menu through `menu`.
  const menus = { menu, sideMenus: useSideMenus(menu.props.open) };
  return (
    <Menu {...menu.props}>
      {onCustomizePov && (
        <MenuItem onClick={menu.choose(onCustomizePov)}>{text('customizePov_action_command')}</MenuItem>
      )}
      {subtitle !== undefined && onToggleSubtitle && (
        <MenuItem onClick={menu.choose(onToggleSubtitle)}>
          {text(subtitle === null ? 'addSubtitle_action_command' : 'removeSubtitle_action_command')}
        </MenuItem>
      )}
      {props.summarizeSceneOptions && <SummarizeItem {...props.summarizeSceneOptions} {...menus} />}
      {props.rewriteSceneOptions && <RewriteItem {...props.rewriteSceneOptions} {...menus} />}
      {onCompareRevisions && (
        <MenuItem onClick={menu.choose(onCompareRevisions)}>
          {text('compareRevisions_action_command')}
        </MenuItem>
      )}
      {onSaveVersion && (
        <MenuItem onClick={menu.choose(onSaveVersion)}>{text('saveVersion_action_command')}</MenuItem>
      )}
      <MenuItem onClick={menu.choose(props.onCopy)}>{text('copyText_action_command')}</MenuItem>
      <Divider />
      <MenuItem onClick={menu.choose(props.onDelete)} sx={{ color: 'error.main' }}>
        {text('delete_action_command')}
      </MenuItem>
    </Menu>
  );
}

interface Menus {
  menu: MenuState;
  sideMenus: SideMenus;
}

/**
 * `NonNullable` removes the undefined of the optional property, as the item is rendered only when
 * the options exist.
 */
type SummarizeProps = NonNullable<StructureActionsMenuProps['summarizeSceneOptions']> & Menus;

/**
 * Lists two rows for each prompt: one that generates with its first model, and one that leads to
 * the settings of its models. The whole item is disabled while prompts load, while a summary is
 * being generated, and when there are no prompts. A first model with connection "c1" and model id
 * "m1" is passed on as "c1:m1". Without a model or a model id the key is undefined, and the row
 * names the provider's default unless the model has a name that is not blank.
 */
function SummarizeItem({
  prompts,
  promptsLoading,
  isGenerating,
  onGenerate,
  menu,
  sideMenus,
}: SummarizeProps) {
  const translate = useTexts();
  const navigate = useNavigate();
  // Returns a click handler for one prompt. The id travels in the state of the navigation and not
  // in the address, so the prompts page has to read it from there.
  const configure = (focusPromptId: string) =>
    menu.choose(() => navigate('/prompts', { state: { focusPromptId } }));
  return (
    <SideMenuItem
      sideMenus={sideMenus}
      label={translate('novels.actionsMenu.summarizeScene_action_command')}
      detail={promptsLoading && <CircularProgress size={12} />}
      disabled={promptsLoading || isGenerating || !prompts.length}
    >
      {prompts.flatMap(({ id, name, models: [model] }, index) => [
        index > 0 && <Divider key={`${id}:divider`} />,
        <MenuItem
          key={id}
          disabled={isGenerating}
          onClick={menu.choose(() =>
            onGenerate(id, model?.modelId ? `${model.connectionId}:${model.modelId}` : undefined),
          )}
        >
          <ListItemText
            primary={name}
            secondary={model?.name?.trim() || model?.modelId || translate('prompts.selector.providerDefault')}
          />
        </MenuItem>,
        <MenuItem key={`${id}:models`} onClick={configure(id)} sx={{ pl: 4 }}>
          <ListItemIcon>
            <Tune fontSize="small" />
          </ListItemIcon>
          {translate('novels.actionsMenu.configureModels_action_command')}
        </MenuItem>,
      ])}
    </SideMenuItem>
  );
}

/**
 * The order here is the order in the menu. `as const` keeps each `mode` a literal type, so the
 * compiler checks it against the modes that `onRewrite` accepts; a plain string would not compile.
 */
const rewriteModes = [
  { mode: 'make_longer', name: 'makeLonger_action_command' },
  { mode: 'make_shorter', name: 'makeShorter_action_command' },
  { mode: 'custom', name: 'customInstruction_title' },
  { mode: 'prompt', name: 'selectPrompt_action_behavior' },
] as const;

type RewriteProps = NonNullable<StructureActionsMenuProps['rewriteSceneOptions']> & Menus;

/**
 * Each row passes on only its mode. Whatever a mode still needs, such as an instruction or a
 * prompt, is up to the receiver of `onRewrite`.
 */
function RewriteItem({ enabled, disabledReason, isRunning, onRewrite, menu, sideMenus }: RewriteProps) {
  const text = useTexts('novels.manuscript.rewrite.actions');
  return (
    <SideMenuItem
      sideMenus={sideMenus}
      label={text('rewriteScene_action_command')}
      detail={enabled ? undefined : disabledReason}
      disabled={!enabled || isRunning}
    >
      {rewriteModes.map(({ mode, name }) => (
        <MenuItem key={mode} onClick={menu.choose(() => onRewrite(mode))}>
          {text(name)}
        </MenuItem>
      ))}
    </SideMenuItem>
  );
}
