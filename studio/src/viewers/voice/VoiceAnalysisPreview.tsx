import { Check, Copy, FileCode, Mic } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useCopyFeedback } from '#studio/components/useCopyFeedback.ts';
import { readVoiceAnalysis } from '#studio/player-extensibility/voice/debugRecords.ts';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import { BarButton, type ProjectFileProps, ViewerBar } from '../viewerParts.tsx';
import { VoiceAnalysisRightPanel } from './VoiceAnalysisRightPanel.tsx';
import { readVoiceFacts } from './voiceFacts.ts';
import { VoicePlayerCard } from './VoicePlayerCard.tsx';

const COPIED_MS = 1500;

/** A spoken answer with what the model was asked and what it said. Made anew for each file. */
export function VoiceAnalysisPreview({ projectRoot, relativePath }: ProjectFileProps) {
  const [read, setRead] = useState<{ record: unknown } | null>(null);
  useEffect(() => {
    void readVoiceAnalysis(projectRoot, relativePath)
      // The recording plays without its record too.
      .catch(() => null)
      .then((record) => setRead({ record }));
  }, [projectRoot, relativePath]);
  const facts = useMemo(() => readVoiceFacts(read?.record, relativePath), [read, relativePath]);
  const { copiedKey, copyText } = useCopyFeedback(COPIED_MS);

  return (
    <div className="viewer">
      <ViewerBar
        icon={<Mic />}
        relativePath={relativePath}
        name={facts.fileName}
        badge="AI 语音识别调试"
        facts={facts.modelKey && <span className="studio-badge is-accent">{facts.modelKey}</span>}
      >
        {facts.transcription && (
          <BarButton title="复制识别文字" onClick={() => copyText(facts.transcription, 'transcription')}>
            {copiedKey === 'transcription' ? <Check /> : <Copy />}
            {copiedKey === 'transcription' ? '已复制文字' : '复制文字'}
          </BarButton>
        )}
        {facts.json && (
          <BarButton title="复制完整分析元数据 JSON" onClick={() => copyText(facts.json, 'json')}>
            {copiedKey === 'json' ? <Check /> : <FileCode />}
            {copiedKey === 'json' ? '已复制 JSON' : '复制 JSON'}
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
