import { NovelForm } from '../form/NovelForm';
import { DeleteNovelSection } from './DeleteNovelSection';
import { NovelSettingsForm } from './NovelSettingsForm';

/** The settings for the title, author, language and structure of a novel, and its deletion. */
export const NovelMetaSettings = () => (
  <NovelSettingsForm name="meta">
    <NovelForm />
    <DeleteNovelSection />
  </NovelSettingsForm>
);
