import {
  auditCapabilitiesForPlatforms,
  describeCapability,
  detectPloqCapabilities,
  type PloqMeta,
  type PloqSnapshot,
} from '#schema';
import { joined, translate, type TranslateFn } from '#studio/i18n/language.tsx';
import { downloadBlob } from '#studio/platform/downloadBlob.ts';

const RELEASE_PLATFORMS = ['h5'];
const platformLabels = (t: TranslateFn) => new Map([['h5', t('export_log.web_version', '网页版')]]);

export interface PrecheckWarning {
  /** `error`: the platform can't play the work. `warn`: it plays the work with fewer features. */
  level: 'error' | 'warn';
  platform: string;
  platformLabel: string;
  capabilities: string[];
  message: string;
}

export interface ExportPrecheck {
  required: string[];
  optional: string[];
  warnings: PrecheckWarning[];
  hasBlocking: boolean;
}

/** Compares the features that the work needs with those of the release platforms. */
export function precheckExport(
  snapshot: PloqSnapshot,
  platforms: readonly string[] = RELEASE_PLATFORMS,
): ExportPrecheck {
  const { required, optional } = detectPloqCapabilities(snapshot);
  const demand = { requiredCapabilities: required, optionalCapabilities: optional };
  const warnings = auditCapabilitiesForPlatforms(demand, platforms).flatMap((audit) => {
    const { platform, missingRequired, degradedOptional } = audit;
    const platformLabel = platformLabels(translate).get(platform) ?? platform;
    const warn = (level: PrecheckWarning['level'], capabilities: string[], outcome: string): PrecheckWarning[] => {
      if (capabilities.length === 0) return [];
      const message = translate('export_log.doesnt_support', '{platformLabel}不支持{names}，{outcome}', {
        platformLabel,
        names: joined(capabilities.map(describeCapability)),
        outcome,
      });
      return [{ level, platform, platformLabel, capabilities, message }];
    };
    return [
      ...warn('error', missingRequired, translate('export_log.work_cant_played', '该端无法播放此作品。')),
      ...warn('warn', degradedOptional, translate('export_log.work_does_without', '将自动降级（观众仍可正常玩完）。')),
    ];
  });
  return { required, optional, warnings, hasBlocking: warnings.some(({ level }) => level === 'error') };
}

/** Names a bundle after the work and the time. */
export function bundleFileName({ title, bundleId }: Partial<PloqMeta>, date = new Date()): string {
  const name = (title ?? bundleId ?? '')
    // oxlint-disable-next-line no-control-regex -- these are what file names must not hold
    .replace(/[\u0000-\u001f\u007f<>:"/\\|?*]+/g, '-')
    .replace(/\s+/g, '-')
    .replace(/^-+|-+$/g, '');
  const digits = (...parts: number[]) => parts.map((part) => String(part).padStart(2, '0')).join('');
  const day = digits(date.getFullYear(), date.getMonth() + 1, date.getDate());
  const time = digits(date.getHours(), date.getMinutes(), date.getSeconds());
  return `${name || 'untitled'}_${day}-${time}.ploq`;
}

export async function downloadPloq(snapshot: PloqSnapshot): Promise<void> {
  const { packPloq } = await import('../bundle/archive.ts');
  downloadBlob(await packPloq(snapshot), bundleFileName(snapshot.main.meta));
}
