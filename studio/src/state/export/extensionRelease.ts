import type { PloqRuntimeExtension, PloqSnapshot } from '#schema';
import { translate } from '#studio/i18n/language.tsx';

export type BuildTarget = 'standalone-web' | 'platform-web';

/** The author's consent to ship exactly this code, which runs in the player without a sandbox. */
export interface RuntimeExtensionRiskAcknowledgement {
  target: string;
  signature: string;
}

/** A file beside the extension's sources, such as a package that it uses. */
export type DependencyReader = (extension: PloqRuntimeExtension, path: string) => Promise<string | null>;

/** What becomes of the extensions whose code a work carries before the work leaves the studio. */
export interface ExtensionRelease {
  /** Keeps the enabled ones, compiled anew for players. */
  prepareStandaloneRuntimeExtensions(
    snapshot: PloqSnapshot,
    options: { dependencyReader: DependencyReader },
  ): Promise<PloqSnapshot>;
}

let release: ExtensionRelease | undefined;

/** The compiler is large, so it announces itself instead of being loaded with every export. */
export function registerExtensionRelease(next: ExtensionRelease | undefined): void {
  release = next;
}

/** Nothing for a work that carries no such code. */
export function extensionReleaseFor({ runtimeExtensions = [] }: PloqSnapshot): ExtensionRelease | undefined {
  if (runtimeExtensions.every(({ enabled }) => enabled === false)) return undefined;
  if (!release) throw new Error(translate('packaging.no_compiler', '扩展编译器尚未就绪，无法导出含运行扩展的作品'));
  return release;
}
