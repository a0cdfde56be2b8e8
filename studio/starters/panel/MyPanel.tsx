// 编辑器扩展不能 import React：Studio 把自己的那一份放在这个全局变量上。下面的标签会被编译成对 h 的调用。
const { createElement: h, useState } = window.__VTS_EXTENSION_REACT__;

/**
 * A click sets the count to this render's value plus one, which renders the panel again. The count
 * is local state, so a new mount starts at 0.
 */
export function MyPanel() {
  const [count, setCount] = useState(0);
  return (
    <div style={{ padding: 12 }}>
      <p>你好，点击次数：{count}</p>
      <button
        style={{ marginTop: 8, padding: '4px 14px', border: '1px solid var(--border)', borderRadius: 6 }}
        onClick={() => setCount(count + 1)}
      >
        +1
      </button>
    </div>
  );
}
