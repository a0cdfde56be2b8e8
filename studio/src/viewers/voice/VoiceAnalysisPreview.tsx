/*
 * Reads the analysis of one recording and turns it into `facts`, which the bar, the player card
 * and the analysis panel all draw from. The facts are worked out even before the reading ends or
 * after it fails, so the player has a path from the start. The bar and the player card also share
 * one copy state, so a copy made in one can be marked in the other.
 */
import { Check, Copy, FileCode, Mic } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useCopyFeedback } from '#studio/components/useCopyFeedback.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { readVoiceAnalysis } from '#studio/player-extensibility/voice/debugRecords.ts';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import { BarButton, type ProjectFileProps, ViewerBar } from '../viewerParts.tsx';
import { VoiceAnalysisRightPanel } from './VoiceAnalysisRightPanel.tsx';
import { readVoiceFacts } from './voiceFacts.ts';
import { VoicePlayerCard } from './VoicePlayerCard.tsx';

const COPIED_MS = 1500;

/** Plays a spoken answer, and shows how the model understood it. Callers use the file's URL as `key`. */
export function VoiceAnalysisPreview({ projectRoot, relativePath }: ProjectFileProps) {
  const { t } = useLanguage();
  // Null means that reading has not ended. A failed read gives `{ record: null }`, so the wrapper
  // keeps the two apart and `loadingMeta` ends in both cases.
  const [read, setRead] = useState<{ record: unknown } | null>(null);
  // `read` is not cleared when the props change. Without a new `key` for another file, the old
  // record would be combined with the new path until the next read ends.
  useEffect(() => {
    void readVoiceAnalysis(projectRoot, relativePath)
      // The recording can be played without its analysis.
      .catch(() => null)
      .then((record) => setRead({ record }));
  }, [projectRoot, relativePath]);
  // `t` is a dependency because it is passed into the facts: after a change of language they must
  // be built again.
  const facts = useMemo(() => readVoiceFacts(read?.record, relativePath, t), [read, relativePath, t]);
  // `copiedKey` holds one key at a time. The key given to `copyText` must equal the one that the
  // button compares with, or its tick never appears.
  const { copiedKey, copyText } = useCopyFeedback(COPIED_MS);

  return (
    <div className="viewer">
      <ViewerBar
        icon={<Mic />}
        relativePath={relativePath}
        name={facts.fileName}
        badge={t('viewer.voice.badge', 'AI 语音识别调试')}
        facts={facts.modelKey && <span className="studio-badge is-accent">{facts.modelKey}</span>}
      >
        {facts.transcription && (
          <BarButton
            title={t('viewer.voice.copy_text_tip', '复制识别文字')}
            onClick={() => copyText(facts.transcription, 'transcription')}
          >
            {copiedKey === 'transcription' ? <Check /> : <Copy />}
            {copiedKey === 'transcription'
              ? t('viewer.voice.copied_text', '已复制文字')
              : t('viewer.voice.copy_text', '复制文字')}
          </BarButton>
        )}
        {facts.json && (
          <BarButton
            title={t('viewer.voice.copy_json_tip', '复制完整分析元数据 JSON')}
            onClick={() => copyText(facts.json, 'json')}
          >
            {copiedKey === 'json' ? <Check /> : <FileCode />}
            {copiedKey === 'json'
              ? t('viewer.voice.copied_json', '已复制 JSON')
              : t('viewer.voice.copy_json', '复制 JSON')}
          </BarButton>
        )}
      </ViewerBar>
      <div className="voice-columns">
        <VoicePlayerCard
          {...{ facts, copiedKey }}
          audioUrl={toProjectFileUrl(projectRoot, facts.audioRelPath)}
          loadingMeta={!read}
          onCopyText={copyText}
        />
        <VoiceAnalysisRightPanel facts={facts} />
      </div>
    </div>
  );
}
