import { createInstance, type InitOptions } from 'i18next';
import { convertRaTranslationsToI18next } from 'ra-i18n-i18next';
import englishMessages from 'ra-language-english';
import { type I18nProvider, localStorageStore } from 'react-admin';

type Texts = { [name: string]: string | Texts };
type Language = 'en' | 'uk';

const availableLocales: { locale: Language; name: string }[] = [
  { locale: 'en', name: 'English' },
  { locale: 'uk', name: 'Українська' },
];

/** The texts, in one file per first part of their keys: `chat.composer.send` is in `chat.json`. */
const families = import.meta.glob('./locales/*/*.json', {
  eager: true,
  import: 'default',
}) as Record<string, Texts>;

function textsOf(language: Language): Texts {
  const folder = `./locales/${language}/`;
  const ownFiles = Object.entries(families).filter(([file]) => file.startsWith(folder));
  return Object.fromEntries(
    ownFiles.map(([file, texts]) => [file.slice(folder.length, -'.json'.length), texts]),
  );
}

export const enMessages = { app: textsOf('en') };
const ukMessages = { app: textsOf('uk') };

/** The texts of react-admin, which exist only in English. */
const adminMessages = convertRaTranslationsToI18next(englishMessages) as { ra: Texts };

const resourcesOf = (messages: { app: Texts }) => ({
  ra: adminMessages.ra,
  ...messages,
  translation: { ra: adminMessages.ra },
});

const resources = { en: resourcesOf(enMessages), uk: resourcesOf(ukMessages) };

const i18nOptions: InitOptions = {
  resources,
  lng: 'en',
  fallbackLng: 'en',
  defaultNS: 'app',
  fallbackNS: 'translation',
  ns: Object.keys(resources.en),
  interpolation: { escapeValue: false },
};

/**
 * Looks up the texts of the pages, in the given language or else in English. All texts are part of the page, because
 * its first screen already needs them.
 */
export function createTexts(language: string): I18nProvider {
  const i18next = createInstance();
  i18next.init({ ...i18nOptions, lng: language, initAsync: false });
  const lookUp = (key: string, options: object = {}) => {
    const { _: defaultValue, smart_count: count, ...values } = options as Record<string, unknown>;
    return String(i18next.t(key, { defaultValue, count, smart_count: count, ...values }));
  };
  /** A cache, because a screen asks for the same texts hundreds of times. */
  const cache = new Map<string, string>();
  return {
    translate: (key, options) => {
      // Texts with values in them are seldom the same again.
      if (options && Object.keys(options).join() !== 'context') return lookUp(key, options);
      const name = `${key} ${options?.context}`;
      const text = cache.get(name) ?? lookUp(key, options);
      cache.set(name, text);
      return text;
    },
    changeLocale: async (locale) => {
      cache.clear();
      await i18next.changeLanguage(locale);
    },
    getLocale: () => i18next.language,
    getLocales: () => availableLocales,
  };
}

export const texts = createTexts(localStorageStore().getItem<string>('locale') ?? 'en');
