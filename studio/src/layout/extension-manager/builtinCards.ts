/** The extensions that ship with the player, as the extensions pane presents them. */
import {
  getOfficialExtensionOrigin,
  listOfficialExtensions,
  type OfficialExtensionDefinition,
  type OfficialExtensionOrigin,
} from '#core';
import { translate } from '#studio/i18n/language.tsx';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { officialGroupLabel } from '#studio/layout/player-shell/renderTargets.ts';
import type { ExtensionManifest } from '#studio/platform/desktopBridge.ts';
import { officialName } from '#studio/player-extensibility/mounts/officialTexts.ts';

/**
 * Everything a row or the detail dialog shows, already put into words. `origin` stays a raw key,
 * since the row picks its badge and tip by it.
 */
export interface BuiltinExtensionCard {
  manifest: ExtensionManifest;
  origin: OfficialExtensionOrigin;
  tierLabel: string;
  categoryLabel: string;
  readme: string;
}

/** Makes a manifest for the detail dialog when the extension's own isn't at hand. */
export const displayManifest = (
  known: Pick<ExtensionManifest, 'id' | 'name' | 'publisher' | 'version' | 'description'>,
): ExtensionManifest => ({
  ...known,
  main: 'index.tsx',
  engines: { studio: '>=1.0.0' },
});

/**
 * Builds new cards on each call. The texts are fixed at that moment, so cards made before a change
 * of language keep the old one.
 */
export function getBuiltinExtensions(t: TranslateFn): BuiltinExtensionCard[] {
  return listOfficialExtensions().map((definition) => {
    const { id, version, description, provenance, tier, group } = definition;
    const name = officialName(t, definition);
    const origin = getOfficialExtensionOrigin(definition);
    // An author is credited only for the origin `builtin`. Because of `||`, an empty author name
    // falls back to the community label just as a missing one does.
    const publisher =
      origin === 'builtin'
        ? provenance?.author || t('extensions.builtin.community_author', '社区作者')
        : t('extensions.builtin.official_publisher', 'Vantoro 官方');
    // Worked out once, so the card and its readme name the same category.
    const categoryLabel = officialGroupLabel(group, t);
    return {
      manifest: displayManifest({ id, name, publisher, version, description }),
      origin,
      tierLabel:
        tier === 'standard'
          ? t('extensions.builtin.tier_standard', '全端标准')
          : t('extensions.builtin.tier_advanced', '高级呈现'),
      categoryLabel,
      readme: writeReadme(definition, categoryLabel),
    };
  });
}

/**
 * Makes the Markdown that the detail dialog gets as its readme. It takes the category as text,
 * since the caller has already translated it.
 */
function writeReadme(definition: OfficialExtensionDefinition, categoryLabel: string): string {
  const { id, name, version, description, provenance, defaultEnabled } = definition;
  const isAdopted = getOfficialExtensionOrigin(definition) === 'builtin';
  // Fills the `{credit}` place in the text for adopted extensions. Without an author it is empty,
  // so that no empty brackets are left there.
  const credit = provenance?.author
    ? translate('extensions.builtin.by', '（作者：{author}）', { author: provenance.author })
    : '';
  // Each entry is one line of Markdown, and the empty strings are the blank lines between blocks.
  // The note on frozen versions brings its own blank line, so an official extension's text doesn't
  // end with a stray one.
  return [
    `# ${name}`,
    '',
    translate('extensions.builtin.extension_id', '- **扩展标识**: `{id}`', { id }),
    translate('extensions.builtin.version', '- **版本**: `{version}`', { version }),
    translate('extensions.builtin.source', '- **内置来源**: {value}', {
      value: isAdopted
        ? translate('extensions.builtin.adopted_community', '社区收编{credit}', { credit })
        : translate('extensions.builtin.official', '官方内置（一手研发）'),
    }),
    translate('extensions.builtin.type', '- **类型**: {categoryLabel}', { categoryLabel }),
    translate('extensions.builtin.default', '- **默启用**: {value}', {
      value: defaultEnabled
        ? translate('extensions.builtin.yes', '是（旧工程无显式记录时生效）')
        : translate('extensions.builtin.no', '否（需在扩展面板启用）'),
    }),
    '',
    '---',
    '',
    description,
    '',
    translate('extensions.builtin.about_built_extensions', '## 说明'),
    translate(
      'extensions.builtin.builtin_ship',
      '内置扩展随播放器发行，代码不在作品包内；作品只记录启停、绑定与配置。',
    ),
    translate('extensions.builtin.builtin_modes', '独立模式与上传模式都可用（普通扩展只在前者执行）。'),
    ...(isAdopted
      ? [
          '',
          translate(
            'extensions.builtin.builtin_updates',
            '社区收编的内置扩展版本在收编时冻结，更新随播放器发版，不随商城即时更新。',
          ),
        ]
      : []),
  ].join('\n');
}
