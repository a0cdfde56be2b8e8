const IMPACTS: Record<string, string> = {
  graph_deleteNodes: '将删除蓝图节点并清理连线。确认前不会改作品。',
  fs_deletePath: '将删除工程文件。确认前不会落盘。',
  extensions_compile: '将编译并加载扩展到当前会话。确认前不会改工程。',
  simulator_reload: '将重载试玩模拟器。确认前不会改当前会话。',
  exec_runCommand: '将在工程内运行命令。macOS 使用系统沙盒，禁止写出工程与联网。确认前不会执行。',
};

/** What an approval lets happen. Operations on the work's runtime extensions change the work, not sources. */
export function describeConfirmImpact(name: string): string {
  if (IMPACTS[name]) return IMPACTS[name];
  if (name.startsWith('preview_')) return '将切换或刷新皮肤预览，不会改作品。';
  if (name.startsWith('simulator_')) return '将操作试玩模拟器，不会改作品。';
  if (/^(?:fs_|extensions_(?!.*Runtime|setViewConfig))/.test(name))
    return '将修改 extensions-dev 下的源码。确认前不会落盘。';
  return name.startsWith('graph_') ? '将修改当前蓝图。确认前不会改作品。' : '此操作会改作品，确认前不会执行。';
}
