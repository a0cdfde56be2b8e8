/** What the export dialog shows while a build or a bundle is made. */
export interface ExportProgressEvent {
  stage: 'scanning_assets' | 'exporting_assets' | 'remapping_index' | 'packaging_bundle' | 'writing_disk' | 'done';
  percent: number;
  title: string;
  detail?: string | undefined;
  /** See `PackagingProgressEvent`. */
  buildsLauncher?: boolean;
  current?: number;
  total?: number;
  currentFile?: string | undefined;
}

export type ReportProgress = (event: ExportProgressEvent) => void;

/** The overall percent while one step, which takes the given span of it, is that far. */
export function percentWithin([from, to]: readonly [number, number], fraction: number): number {
  return Math.min(to, Math.max(from, from + Math.round((to - from) * fraction)));
}
