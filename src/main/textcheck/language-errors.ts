/*
 * Gives failures of language-data operations a code for the program and a message for the writer.
 * The message is chosen when an error is created, from its detail or from a table. Errors of other
 * origin are converted, so that callers can rely on both.
 */
import type { LanguageAssetErrorCode } from '#shared/records/textcheck';

/**
 * The `Record` type demands a message for each code, so a new code does not compile without one.
 */
const errorMessages: Record<LanguageAssetErrorCode, string> = {
  manifest_unavailable: 'Tamberlyn could not verify the language data manifest. Please try again later.',
  manifest_invalid: 'Tamberlyn received an invalid language data manifest.',
  insufficient_space: 'There is not enough free disk space to download and install the language data.',
  download_failed: 'Tamberlyn could not download the language data.',
  archive_mismatch: 'A downloaded language-data archive did not match the published checksum.',
  archive_missing_entry: 'A downloaded language-data archive was missing the expected file.',
  install_mismatch: 'An extracted language-data file did not match the published validation data.',
  assets_invalid: 'The installed language data is invalid.',
  assets_missing: 'The required language data is missing.',
  remove_failed: 'Tamberlyn could not remove the language data.',
  unknown: 'Tamberlyn could not complete the language-data operation.',
};

/** Describes an error. Details about the manifest are left out, because they do not help the writer. */
function describeLanguageAssetError(code: string, detail?: string): string {
  const message = errorMessages[code as LanguageAssetErrorCode] ?? errorMessages.unknown;
  // An empty detail counts as none, because of `||`.
  return code.startsWith('manifest_') ? message : detail || message;
}

export class LanguageAssetError extends Error {
  override readonly name = 'LanguageAssetError';
  readonly code: LanguageAssetErrorCode;

  constructor({ code, detail }: { code: LanguageAssetErrorCode; detail?: string }) {
    super(describeLanguageAssetError(code, detail));
    this.code = code;
  }
}

/** Converts any error. A full disk has its own message, others keep that of the system. */
export function toLanguageAssetError(error: unknown): LanguageAssetError {
  // Returned unchanged, so the code set where the failure occurred is kept.
  if (error instanceof LanguageAssetError) return error;
  // Something thrown that is not an `Error` yields neither code nor message, and so ends with the
  // general text for `unknown`.
  const { code, message } = error instanceof Error ? (error as NodeJS.ErrnoException) : {};
  // No detail is passed, so the text of the table replaces that of the system.
  if (code === 'ENOSPC') return new LanguageAssetError({ code: 'insufficient_space' });
  return new LanguageAssetError({ code: 'unknown', detail: message });
}
