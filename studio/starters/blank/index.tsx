import type { ExtensionHostApi } from 'vts-extension-sdk';

// 在这里通过 host.commandRegistry、host.panelRegistry 等注册能力。
// 用法见 Studio 的「设置 → 关于与支持」：扩展开发文档、扩展 API 参考。
export function activate(host: ExtensionHostApi): void {}
