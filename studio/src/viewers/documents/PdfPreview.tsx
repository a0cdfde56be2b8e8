import { FileText } from 'lucide-react';
import { useState } from 'react';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import { LocateButton, type ProjectFileProps, RefreshButton, ViewerBar } from '../viewerParts.tsx';

export function PdfPreview({ projectRoot, relativePath }: ProjectFileProps) {
  const [refreshes, setRefreshes] = useState(0);
  const url = toProjectFileUrl(projectRoot, relativePath);
  return (
    <div className="viewer">
      <ViewerBar icon={<FileText />} relativePath={relativePath} badge="PDF">
        <RefreshButton onClick={() => setRefreshes(refreshes + 1)} />
        <LocateButton {...{ projectRoot, relativePath }} />
      </ViewerBar>
      {/* `navpanes=0` hides the PDF display's own list of pages, which would take much room. */}
      {/* oxlint-disable-next-line react/iframe-missing-sandbox -- a sandbox switches the web view's PDF display off */}
      <iframe
        key={`${url}:${refreshes}`}
        className="min-h-0 flex-1"
        src={`${url}#navpanes=0`}
        title={fileNameOf(relativePath)}
      />
    </div>
  );
}
