import type { ProviderKey } from '#shared/records/models';

/** A field in the form of a connection. All texts are translation keys. */
export interface ProviderConnectionField {
  /** The name of the setting. */
  key: string;
  label: string;
  type: 'text' | 'password' | 'select';
  /** Shown while the field is empty: an example as it is, or a hint to be translated. */
  placeholder?: string;
  hint?: string;
  helperText?: string;
  /** Whether the field must be filled before the connection can be tested. */
  required?: boolean;
  /** Hidden fields are saved with the others, but not shown. */
  hidden?: boolean;
  /** The options of a select. When it chooses a model, the connection's models are used instead. */
  options?: { value: string; label: string }[];
}

const host = { key: 'host', label: 'ai.providers.form.host', type: 'text', required: true } as const;
const port = { key: 'port', label: 'ai.providers.form.port', type: 'text', required: true } as const;
const endpoint = {
  key: 'endpoint',
  label: 'ai.providers.form.endpoint',
  type: 'text',
  required: true,
  hidden: true,
} as const;
const apiKey = {
  key: 'apiKey',
  label: 'ai.providers.form.apiKey',
  type: 'password',
  required: true,
} as const;
const baseUrl = { key: 'baseUrl', label: 'ai.providers.form.baseUrl', type: 'text' } as const;
const model = { key: 'model', label: 'ai.providers.form.defaultModel', type: 'select' } as const;
const defaultModel = { ...model, key: 'defaultModel', required: true } as const;

export const providerConnectionFields: Record<ProviderKey, ProviderConnectionField[]> = {
  lmstudio: [
    { ...host, placeholder: 'ws://127.0.0.1', helperText: 'ai.providers.form.lmstudio.host' },
    { ...port, placeholder: '1234', helperText: 'ai.providers.form.lmstudio.port' },
    endpoint,
    { ...model, helperText: 'ai.providers.form.lmstudio.model' },
  ],
  ollama: [
    { ...host, placeholder: 'http://127.0.0.1', helperText: 'ai.providers.form.ollama.host' },
    { ...port, placeholder: '11434', helperText: 'ai.providers.form.ollama.port' },
    endpoint,
    { ...model, helperText: 'ai.providers.form.ollama.model' },
  ],
  openai: [
    { ...apiKey, placeholder: 'sk-***', helperText: 'ai.providers.form.openai.apiKey' },
    { ...baseUrl, placeholder: 'https://api.openai.com/v1', helperText: 'ai.providers.form.openai.baseUrl' },
    {
      key: 'organization',
      label: 'ai.providers.form.organization',
      type: 'text',
      hint: 'ai.providers.form.organizationHint',
    },
    { ...defaultModel, helperText: 'ai.providers.form.openai.defaultModel' },
  ],
  anthropic: [
    { ...apiKey, placeholder: 'sk-ant-***', helperText: 'ai.providers.form.anthropic.apiKey' },
    {
      ...baseUrl,
      placeholder: 'https://api.anthropic.com',
      helperText: 'ai.providers.form.anthropic.baseUrl',
    },
    defaultModel,
  ],
  gemini: [
    { ...apiKey, placeholder: 'AIza***', helperText: 'ai.providers.form.gemini.apiKey' },
    defaultModel,
    {
      key: 'region',
      label: 'ai.providers.form.region',
      type: 'select',
      helperText: 'ai.providers.form.gemini.region',
      options: [
        { value: '', label: 'ai.providers.form.regions.global' },
        { value: 'us', label: 'ai.providers.form.regions.us' },
        { value: 'eu', label: 'ai.providers.form.regions.eu' },
        { value: 'ap', label: 'ai.providers.form.regions.ap' },
      ],
    },
  ],
};

export const choosesModel = ({ key }: ProviderConnectionField) => key === 'model' || key === 'defaultModel';
