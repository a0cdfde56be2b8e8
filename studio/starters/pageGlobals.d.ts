// What the studio's page offers to the starters of editor extensions.
interface Window {
  __VTS_EXTENSION_REACT__: typeof import('react');
}
