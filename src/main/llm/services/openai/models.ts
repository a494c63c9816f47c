import type { ListedModel } from '../client';

/** Models that cannot chat. The service lists all models without saying what they are for. */
const NO_CHAT =
  /embed|whisper|tts|dall-e|gpt-image|audio|realtime|transcribe|moderation|^sora|(?:davinci|babbage)-002|turbo-instruct|-search-|computer-use/;

/** Features by model name. The first match counts. */
const families: { name: RegExp; reasoning: boolean; vision: boolean; context: number }[] = [
  { name: /^gpt-5.*chat/, reasoning: false, vision: true, context: 128_000 },
  { name: /^gpt-[5-9]/, reasoning: true, vision: true, context: 400_000 },
  { name: /^o\d+-mini/, reasoning: true, vision: false, context: 200_000 },
  { name: /^o\d/, reasoning: true, vision: true, context: 200_000 },
  { name: /^gpt-4\.1/, reasoning: false, vision: true, context: 1_000_000 },
  { name: /^(?:chat)?gpt-4o|^gpt-4-turbo/, reasoning: false, vision: true, context: 128_000 },
  { name: /^gpt-4/, reasoning: false, vision: false, context: 8192 },
  { name: /^gpt-3\.5/, reasoning: false, vision: false, context: 16_385 },
];

/** Describes a model; empty when it cannot chat. Unknown names come from compatible servers. */
export function describeOpenAiModel(id: string): ListedModel[] {
  if (NO_CHAT.test(id)) return [];
  const family = families.find(({ name }) => name.test(id));
  if (!family) return [{ id, name: id }];
  const { reasoning, vision, context } = family;
  return [{ id, name: id, capabilities: { tools: true, vision, reasoning }, maxContextLength: context }];
}
