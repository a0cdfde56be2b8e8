import { AppWindow, FolderOpen, ShieldCheck, X } from 'lucide-react';
import { useState } from 'react';
import { Checkbox, DebouncedTextField } from '#studio/components/inputs/index.ts';
import { InspectorHelpPopover, PropertyRow } from '#studio/components/inspector/index.ts';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { WorkAssetPicker } from '#studio/layout/assets/WorkAssetPicker.tsx';
import { type DesktopPlatform, getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import type { DesktopSection } from '#studio/state/export/packagingConfig.ts';
import { AppNameRow, Card, ErrorBox } from '../sections.tsx';

const APP_HELP =
  '应用名称与版本号会写入窗口标题与可执行文件属性。应用图标建议使用 512×512 PNG；安装包会在产物目录额外生成 setup.exe。';
const SIGNING_HELP =
  '不选择证书也能正常分发，但首次启动会弹出 Windows「已保护你的电脑」提示。密码只在本次打包时传给主进程，不会写入工程文件。' +
  '没有商业证书时可以生成自签证书，获得稳定签名身份，但不能消除 SmartScreen 提示。';

interface DesktopFormProps {
  projectRoot: string;
  workTitle: string;
  desktop: DesktopSection;
  platform: DesktopPlatform;
  onChange: (fields: Partial<DesktopSection>) => void;
}

export function DesktopPackageForm(props: DesktopFormProps) {
  const { workTitle, desktop, platform, onChange } = props;
  return (
    <>
      <Card icon={<AppWindow />} title="应用信息" help={<InspectorHelpPopover label="应用信息帮助" text={APP_HELP} />}>
        <AppNameRow
          label="应用名称"
          appName={desktop.appName}
          workTitle={workTitle}
          onChange={(appName) => onChange({ appName })}
        />
        <PropertyRow label="版本号" tooltip="写入 exe 属性与更新比对">
          <DebouncedTextField
            ariaLabel="版本号"
            title="语义化版本号（如 1.0.0），写入 exe 属性与安装包文件名"
            placeholder="1.0.0"
            value={desktop.versionName}
            onCommit={(versionName) => onChange({ versionName })}
          />
        </PropertyRow>
        <PropertyRow label="应用图标" tooltip="写入 exe 与窗口图标">
          <WorkAssetPicker
            kind="images"
            value={desktop.appIconAssetId}
            emptyLabel="— 选择应用图标（建议 512×512 PNG）—"
            onChange={(appIconAssetId) => onChange({ appIconAssetId })}
          />
        </PropertyRow>
        {platform === 'win32' && (
          <PropertyRow label="安装包" tooltip="勾选后同步生成双击即装的安装包，会增加打包耗时">
            <Checkbox checked={desktop.makeInstaller} onChange={(makeInstaller) => onChange({ makeInstaller })}>
              同步生成安装包（setup.exe）
            </Checkbox>
          </PropertyRow>
        )}
      </Card>
      {platform === 'win32' && <CodeSigning {...props} />}
    </>
  );
}

function CodeSigning({ projectRoot, workTitle, desktop, onChange }: DesktopFormProps) {
  const [isGenerating, setGenerating] = useState(false);
  const [outcome, setOutcome] = useState<{ info?: string; error?: string }>({});
  const { certificatePath, password } = desktop.signing;
  const report = (error: unknown) => setOutcome({ error: errorText(error) });
  const take = (signing: DesktopSection['signing'], info?: string) => {
    onChange({ signing });
    setOutcome({ info });
  };

  const pick = () =>
    getProjectBridge()
      .pickSingleFile({ title: '选择代码签名证书', extensions: ['pfx', 'p12'] })
      .then((path) => path && take({ certificatePath: path, password }), report);

  async function generate() {
    setGenerating(true);
    await getProjectBridge()
      .generateWindowsSigningCertificate(projectRoot, desktop.appName || workTitle || 'Vantoro Game', desktop.bundleId)
      .then(({ path, subject, notAfter }) => {
        const names = '证书主体仅支持 ASCII，中文作品名保留在 exe 产品名与安装包名中。';
        take(
          { certificatePath: path, password: '' },
          `已生成自签证书：${subject}（有效期至 ${notAfter}，密码为空）。${names}`,
        );
      }, report);
    setGenerating(false);
  }

  return (
    <Card
      icon={<ShieldCheck />}
      title="代码签名（可选）"
      help={<InspectorHelpPopover label="代码签名帮助" text={SIGNING_HELP} />}
    >
      <PropertyRow label="证书文件" tooltip="PKCS#12 证书，须包含私钥">
        <input
          readOnly
          className="studio-input"
          aria-label="证书文件"
          title={certificatePath}
          placeholder="— 未选择 .pfx / .p12 证书 —"
          value={certificatePath}
        />
        <IconButton label="选择证书文件" onClick={pick}>
          <FolderOpen />
        </IconButton>
        {certificatePath && (
          <IconButton label="清除证书（本次不签名）" onClick={() => take({ certificatePath: '', password: '' })}>
            <X />
          </IconButton>
        )}
      </PropertyRow>
      <PropertyRow label="证书密码">
        <DebouncedTextField
          type="password"
          ariaLabel="证书密码"
          disabled={!certificatePath}
          placeholder={certificatePath ? '输入证书密码' : '先选择证书文件'}
          value={password}
          onCommit={(typed) => onChange({ signing: { certificatePath, password: typed } })}
        />
      </PropertyRow>
      {outcome.info && <p className="packaging-note">{outcome.info}</p>}
      <ErrorBox text={outcome.error} />
      <div className="packaging-hint">
        <p>没有商业证书？</p>
        <StudioButton
          size="compact"
          title="生成自签证书（密码为空），保存在工程 .HV/certs/ 下"
          loading={isGenerating}
          onClick={generate}
        >
          {isGenerating ? '生成中...' : '生成签名证书'}
        </StudioButton>
      </div>
    </Card>
  );
}
