import type { PloqRuntimeExtension, PloqSnapshot } from '#schema';
import { translate } from '#studio/i18n/language.tsx';

export type BuildTarget = 'standalone-web' | 'platform-web';

/** The author's consent to ship the work's extensions, whose code runs without a sandbox. */
export interface RuntimeExtensionRiskAcknowledgement {
  target: string;
  signature: string;
}

/** Reads a file of a package that the extension uses. */
export type DependencyReader = (extension: PloqRuntimeExtension, path: string) => Promise<string | null>;

/** Prepares the extension code in a work for an export. */
export interface ExtensionRelease {
  /** Compiles the enabled extensions again for players, and removes the others. */
  prepareStandaloneRuntimeExtensions(
    snapshot: PloqSnapshot,
    options: { dependencyReader: DependencyReader },
  ): Promise<PloqSnapshot>;
}

let release: ExtensionRelease | undefined;

/** Registers the compiler. It belongs to a higher floor, so exports can't import it. */
export function registerExtensionRelease(next: ExtensionRelease | undefined): void {
  release = next;
}

/** Returns undefined if the work has no enabled extension code. */
export function extensionReleaseFor({ runtimeExtensions = [] }: PloqSnapshot): ExtensionRelease | undefined {
  if (runtimeExtensions.every(({ enabled }) => enabled === false)) return undefined;
  if (!release) throw new Error(translate('packaging.no_compiler', '扩展编译器尚未就绪，无法导出含运行扩展的作品'));
  return release;
}
