/*
 * Draws a gallery that shows a demo card, the state it edits and a copyable source sample side by
 * side. The chosen section picks an entry, and the entry and parameters yield both card and sample
 * on each render, so neither is stored and they cannot drift apart. Edits in a card are merged
 * into one state shared by the demos, while the parameter row hands back a whole new set of
 * parameters. The overview entry has no card and gets a page of text with its own sample.
 */
import { Check, Code, Copy, Play, Sparkles } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { MarkdownViewer } from '#studio/components/markdown/MarkdownViewer.tsx';
import { SettingsShell } from '#studio/components/settings-frame/SettingsLayout.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useCopyFeedback } from '#studio/components/useCopyFeedback.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { InspectorSchemaRenderer } from '#studio/layout/inspector/InspectorSchemaRenderer.tsx';
import { buildCodeSample } from './codeSamples.ts';
import { buildDemoCard, liveStateOf } from './demoCards.ts';
import {
  CATEGORY_LABELS,
  type DemoId,
  type DemoParameters,
  INITIAL_PARAMETERS,
  INITIAL_STATE,
  NAV_ITEMS,
  PARAMETER_CONTROLS,
} from './entries.ts';

const SECTIONS = NAV_ITEMS.map(({ id, title, category }) => ({ id, label: title, group: CATEGORY_LABELS[category] }));

/**
 * React calls a ref callback with the element on mount and with null on unmount, hence the
 * optional chaining. The page's direct parent must be the scroll container. The function is
 * defined at module level, so its identity is stable and re-renders do not call it: changing a
 * parameter keeps the scroll position, while the `key` on the demo page makes a new entry mount
 * and start at the top.
 */
const startAtTop = (page: HTMLElement | null) => page?.parentElement?.scrollTo(0, 0);

/** Shows inspector controls that editor extensions can declare, each live and as source text. */
export function HelpUiComponentsDialog({ open, onCancel }: { open: boolean; onCancel: () => void }) {
  const { t } = useLanguage();
  const [section, setSection] = useState('overview');
  // Demos that use the same key share its value: `sliderVal` set in the slider demo also shows in
  // the section card.
  const [state, setState] = useState(INITIAL_STATE);
  const [parameters, setParameters] = useState(INITIAL_PARAMETERS);
  // The state hooks stand above this return, so while the parent keeps the component mounted,
  // closing and reopening preserves the section, edits and parameters.
  if (!open) return null;
  // The assertion holds as long as the shell reports ids from `SECTIONS`, which is made from the
  // same list. The found item also gives `id` its literal type, where `section` is a plain string.
  const { id, title } = NAV_ITEMS.find((item) => item.id === section)!;
  const code = buildCodeSample(id, parameters);
  // False for the overview. The comparison also narrows `id` to a `DemoId`, which `buildDemoCard`
  // requires.
  const card = id !== 'overview' && buildDemoCard(id, parameters);
  return (
    <SettingsShell
      title={t('topbar.help.ui_components_gallery', 'UI 组件库与交互预览')}
      icon={<Sparkles className="text-accent" />}
      width={960}
      height="min(720px, 86vh)"
      className="extension-help"
      sections={SECTIONS}
      section={section}
      onSectionChange={setSection}
      onClose={onCancel}
    >
      {card ? (
        <div key={id} ref={startAtTop} className="gallery-page">
          <h2>{title}</h2>
          <p className="text-muted">支持动态调节右下方参数，左侧预览与右侧数据模型将实时同步联动。</p>
          <Card icon={<Play size={13} className="text-ok" />} title="实时交互预览 (Live Preview)">
            <div className="gallery-playground">
              <div className="p-3">
                <InspectorSchemaRenderer
                  components={[card]}
                  data={state}
                  onUpdateNode={(patch) => setState((latest) => ({ ...latest, ...patch }))}
                />
              </div>
              <figure>
                <figcaption className="text-xs text-muted">数据模型实时状态 (Live State)</figcaption>
                <pre>{JSON.stringify(liveStateOf(card, state), null, 2)}</pre>
              </figure>
            </div>
            <ParameterRow id={id} parameters={parameters} onChange={setParameters} />
          </Card>
          <CodeCard title="Schema 配置代码 (可直接复制到扩展中使用)" code={code} />
        </div>
      ) : (
        <OverviewPage code={code} />
      )}
    </SettingsShell>
  );
}

/**
 * This is Markdown: the backticks make `ComponentSchema` appear as code.
 */
const INTRODUCTION =
  '为了保证所有官方面板、节点属性（Inspector）以及第三方扩展的视觉风格严格一致， Studio 提供了统一的声明式组件系统。无需手写复杂的 DOM 结构与受控事件，仅需声明一个`ComponentSchema` JSON 配置，即可获得完全一致的交互控件与数据绑定。';

/**
 * This page needs no `key` to start at the top: it is a different component from the demo branch,
 * so switching between them mounts it anew and runs `startAtTop`.
 */
function OverviewPage({ code }: { code: string }) {
  return (
    <div ref={startAtTop} className="gallery-page">
      <h2>Studio 声明式 UI 组件规范</h2>
      <MarkdownViewer content={INTRODUCTION} />
      <Card title="两种使用形态">
        <div className="md-viewer p-3">
          <p>
            <strong>1. 挂载到节点属性面板（Inspector）：</strong>通过 <code>host.nodeComponentRegistry.register</code>{' '}
            注册卡片，当用户选中场景或交互节点时自动挂载呈现。
          </p>
          <p>
            <strong>2. 在自定义侧边栏面板（Panel）或弹窗（Dialog）中嵌套：</strong>直接使用{' '}
            <code>
              {
                '<InspectorSchemaRenderer components={[schema]} data={state} onUpdateNode={(patch) => setState({ ...state, ...patch })} />'
              }
            </code>{' '}
            自定义排版。
          </p>
        </div>
      </Card>
      <CodeCard title="从全局获取组件引用" code={code} />
    </div>
  );
}

interface ParameterRowProps {
  id: DemoId;
  parameters: DemoParameters;
  /**
   * Takes the complete set of parameters, not a patch, so callers must spread the current ones
   * first.
   */
  onChange: (parameters: DemoParameters) => void;
}

/**
 * A demo without an entry in `PARAMETER_CONTROLS` gets just the checkbox. The inputs are
 * uncontrolled: `defaultValue` fills them on mount, and later renders leave the typed text alone.
 * An emptied number field therefore stays empty while its parameter becomes 0, from `Number('')`.
 */
function ParameterRow({ id, parameters, onChange }: ParameterRowProps) {
  return (
    <div className="gallery-parameters">
      <span>参数调节器:</span>
      {PARAMETER_CONTROLS[id]?.map(([label, name]) => {
        // The current value's type picks both the input kind and the conversion. `sliderMax`
        // starts as 100, so typing 80 stores the number 80, while `sliderUnit` stays a string. As
        // the conversion keeps the type, the choice is the same on the next render.
        const isNumber = typeof parameters[name] === 'number';
        return (
          <label key={name} className="flex items-center gap-1.5">
            {label}
            <input
              className={id === 'text' ? 'studio-input h-control-sm w-28' : 'studio-input h-control-sm w-14'}
              type={isNumber ? 'number' : 'text'}
              defaultValue={parameters[name]}
              onChange={({ target: { value } }) =>
                onChange({ ...parameters, [name]: isNumber ? Number(value) : value })
              }
            />
          </label>
        );
      })}
      <Checkbox checked={parameters.disabled} onChange={(disabled) => onChange({ ...parameters, disabled })}>
        全局禁用 (Disabled)
      </Checkbox>
    </div>
  );
}

function CodeCard({ title, code }: { title: string; code: string }) {
  // One button uses this hook instance, so any truthy `copiedKey` means that this card's code was
  // copied.
  const { copiedKey, copyText } = useCopyFeedback(1500);
  const copy = (
    <StudioButton variant="ghost" size="compact" onClick={() => copyText(code, 'code')}>
      {copiedKey ? <Check /> : <Copy />}
      {copiedKey ? '已复制' : '复制代码'}
    </StudioButton>
  );
  // The fence is made of tildes, so a sample that contains backticks does not end the code block
  // early.
  return (
    <Card icon={<Code size={13} className="text-muted" />} title={title} action={copy}>
      <MarkdownViewer content={`~~~tsx\n${code}\n~~~`} />
    </Card>
  );
}

function Card({
  icon,
  title,
  action,
  children,
}: {
  icon?: ReactNode;
  title: string;
  action?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section className="gallery-card">
      <header>
        {icon}
        <h3>{title}</h3>
        {action}
      </header>
      {children}
    </section>
  );
}
