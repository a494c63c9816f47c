/*
 * Decides from environment variables whether crash reports are sent and which environment they
 * name. Switches and names go through `readFlag`, where the process wins over the build.
 */
import { readSwitch } from '#shared/switches';

type Environment = Record<string, string | boolean | undefined>;

/** The environment variables, which the build may have written into the page. */
const processEnvironment = (globalThis as { process?: { env?: Environment } }).process?.env ?? {};
const buildEnvironment: Environment = import.meta.env ?? {};

function readFlag(name: string): string | undefined {
  // A boolean counts as not set, so that `??` in the callers goes on to the next name.
  const value = processEnvironment[name] || buildEnvironment[name];
  return typeof value === 'string' && value !== '' ? value : undefined;
}

export function isCrashReportingEnabled(): boolean {
  // These come from the process alone. E2E must be exactly '1': with 'true' the reports stay on.
  const { E2E, NODE_ENV, VITEST } = processEnvironment;
  if (E2E === '1' || NODE_ENV === 'test' || VITEST) return false;
  if (readSwitch(readFlag('VITE_E2E_TEST_BUILD'))) return false;
  // The first name that is set decides alone: with '0' there and '1' in the second, reports are
  // still sent.
  return !readSwitch(readFlag('TAMBERLYN_DISABLE_SENTRY') ?? readFlag('VITE_DISABLE_CRASH_REPORTS'));
}

export function crashReportEnvironment(): string {
  return readFlag('TAMBERLYN_ENV_MODE') ?? readFlag('NODE_ENV') ?? readFlag('MODE') ?? 'production';
}
