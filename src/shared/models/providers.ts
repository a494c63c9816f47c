/*
 * Holds the fixed facts about each model provider: texts and links to show, flags for new
 * connections, and default settings. The Record type makes the compiler demand an entry for every
 * provider key. The functions in settings.ts read this table: settingOf falls back to
 * defaultSettings when the writer's own value is blank, and defaultModelOf compares the configured
 * model with the one given here. With no model set, an OpenAI connection gets 'gpt-4o-mini',
 * unless the service lists its chat models and that one is not among them.
 */
import type { ProviderDefinition, ProviderKey } from '../records/models';

/**
 * Each entry spreads these flags first, so that a flag written further down in the entry wins;
 * with the spread at the end, the entry's own value would be lost. OpenAI thus ends up disabled,
 * streaming and moderated, while Anthropic keeps all three flags as they are here. Names inside
 * defaultSettings are looked up as plain strings by settings.ts, so a key renamed only in this
 * table still compiles there, but its default is no longer found.
 */
const defaults = { defaultEnabled: false, defaultStreaming: true, defaultModerated: false };

/** The built-in settings and descriptions of each provider. */
export const providerDefinitions: Record<ProviderKey, ProviderDefinition> = {
  lmstudio: {
    ...defaults,
    displayName: 'LM Studio',
    defaultName: 'LM Studio',
    summary:
      'Connect to a locally running LM Studio server to stream responses without sending data to the cloud.',
    description:
      'Run and manage a library of open models locally. Supports streaming responses and custom fine-tuned checkpoints.',
    helpUrl: 'https://lmstudio.ai/docs',
    websiteUrl: 'https://lmstudio.ai',
    defaultEnabled: true,
    defaultSettings: { endpoint: 'ws://127.0.0.1:1234', model: '' },
    featureBadges: [
      { label: 'Local Models', color: 'info' },
      { label: 'Streaming', color: 'success' },
    ],
  },
  ollama: {
    ...defaults,
    displayName: 'Ollama',
    defaultName: 'Ollama',
    summary: 'Integrate with Ollama for local model serving with GPU acceleration.',
    description:
      'Download and run dozens of curated OSS models locally with a simple API and built-in model pulls.',
    helpUrl: 'https://github.com/ollama/ollama',
    websiteUrl: 'https://ollama.com',
    defaultEnabled: true,
    defaultSettings: { endpoint: 'http://127.0.0.1:11434', model: '' },
    featureBadges: [
      { label: 'Local Models', color: 'info' },
      { label: 'GPU Preferred', color: 'warning' },
    ],
  },
  openai: {
    ...defaults,
    displayName: 'OpenAI',
    defaultName: 'OpenAI',
    summary: 'Use OpenAI hosted models like GPT-4o and GPT-4 Turbo.',
    description:
      "Access OpenAI's hosted GPT family for dependable, high-quality completions and advanced tooling.",
    helpUrl: 'https://platform.openai.com/docs',
    websiteUrl: 'https://openai.com',
    defaultModerated: true,
    defaultSettings: {
      apiKey: '',
      baseUrl: 'https://api.openai.com/v1',
      organization: '',
      defaultModel: 'gpt-4o-mini',
    },
    featureBadges: [
      { label: 'Hosted Models', color: 'primary' },
      { label: 'Function Calling', color: 'success' },
    ],
  },
  anthropic: {
    ...defaults,
    displayName: 'Anthropic',
    defaultName: 'Anthropic',
    summary: 'Connect to Claude models for fast, multi-paragraph completions.',
    description:
      'Claude excels at extended reasoning, collaboration, and creative writing with strong safety guardrails.',
    helpUrl: 'https://docs.anthropic.com',
    websiteUrl: 'https://www.anthropic.com',
    defaultSettings: {
      apiKey: '',
      baseUrl: 'https://api.anthropic.com',
      defaultModel: 'claude-3-5-sonnet-latest',
    },
    featureBadges: [
      { label: 'Hosted Models', color: 'primary' },
      { label: 'Reasoning', color: 'success' },
    ],
  },
  gemini: {
    ...defaults,
    displayName: 'Google Gemini',
    defaultName: 'Google Gemini',
    summary: 'Configure Gemini access for multimodal prompts via Google AI Studio.',
    description:
      "Use Gemini for multimodal prompts (text + image) and structured JSON output with Google's developer tooling.",
    helpUrl: 'https://ai.google.dev/gemini-api/docs',
    websiteUrl: 'https://ai.google.dev',
    defaultStreaming: false,
    defaultSettings: { apiKey: '', defaultModel: 'gemini-1.5-pro', region: '' },
    featureBadges: [
      { label: 'Hosted Models', color: 'primary' },
      { label: 'Multimodal', color: 'info' },
    ],
  },
};
