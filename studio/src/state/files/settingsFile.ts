/** Project settings, in JSON files of the `.HV` folder. A damaged file is reported, not taken for missing. */
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { versionOf } from './changeText.ts';
import { keepOriginal, tellOfKeptFiles } from './originals.ts';

const isDamaged = (text: string | null): text is string => Boolean(text?.trim()) && parseJson(text) === undefined;

/** Parses settings: undefined for a missing file, an error for a damaged one. */
export function parseSettings(text: string | null, place: string): unknown {
  if (isDamaged(text)) throw new Error(`设置文件 ${place} 已损坏，无法读取。`);
  return parseJson(text);
}

/** Reads settings; undefined in a plain browser, which has no such files. */
export async function readSettings(projectRoot: string, place: string): Promise<unknown> {
  const files = globalThis.vantoroDesktop?.project;
  return parseSettings((await files?.readTextFileIfExists(`${projectRoot}/${place}`)) ?? null, place);
}

/** Reads settings for a dialog. A damaged file is kept aside with a notice, and the defaults apply. */
export async function openSettings(projectRoot: string, place: string): Promise<unknown> {
  const bridge = getProjectBridge();
  const text = await bridge.readTextFileIfExists(`${projectRoot}/${place}`);
  if (!isDamaged(text)) return parseJson(text);
  const kept = await keepOriginal(projectRoot, place, text);
  await bridge.writeTextFile(`${projectRoot}/${place}`, '{}', undefined, versionOf(text));
  const advice = translate(
    'save.settings_damaged',
    '设置文件 {file} 已损坏，其中的设置已恢复为默认值，请核对后再打包。损坏的文件已保留。',
    { file: place },
  );
  tellOfKeptFiles(advice, projectRoot, kept!.slice(0, kept!.lastIndexOf('/')));
  return undefined;
}
