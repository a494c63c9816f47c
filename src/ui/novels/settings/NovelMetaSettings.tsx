import { NovelForm } from '../form/NovelForm';
import { DeleteNovelSection } from './DeleteNovelSection';
import { NovelSettingsForm } from './NovelSettingsForm';

/** What the book is called, who writes it, in what language and structure; and its end. */
export const NovelMetaSettings = () => (
  <NovelSettingsForm name="meta">
    <NovelForm />
    <DeleteNovelSection />
  </NovelSettingsForm>
);
