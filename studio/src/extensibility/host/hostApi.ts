/** Builds the API of editor extensions: the host object that `activate` gets, and three globals of the page. */
import * as React from 'react';
import { ICON_NAMES, IconFont } from '#studio/components/icons/IconFont.tsx';
import {
  commandRegistry,
  dialogRegistry,
  menuRegistry,
  nodeComponentRegistry,
  panelRegistry,
  statusBarRegistry,
} from '#studio/registries/registries.ts';
import { patchExtensionState, readExtensionState } from '#studio/registries/signals/extensionState.ts';
import { wrapRegistryForExtension as own } from '../registries/ownership.ts';
import { adoptDialog, adoptMenuItem, adoptNodeComponent, adoptPanel, adoptStatusBarItem } from './contributions.tsx';

/** Parts of the API that come from folders which this file can't import. */
export interface UpperParts {
  /** The registry of tool operations. */
  api?: unknown;
  /** The inspector's components. */
  ui?: object;
}

let loadUpperParts = async (): Promise<UpperParts> => ({});

/** Sets the function that loads the upper parts. It is called only when an extension runs. */
export function provideUpperParts(load: () => Promise<UpperParts>): void {
  loadUpperParts = load;
}

export async function publishExtensionGlobals(): Promise<void> {
  const { ui } = await loadUpperParts();
  Object.assign(globalThis, {
    __VTS_EXTENSION_REACT__: React,
    __VTS_EXTENSION_ICONS__: { IconFont, ICON_NAMES },
    __VTS_EXTENSION_UI__: ui,
  });
}

export async function buildExtensionHostApi(id: string, isRunning: () => boolean) {
  const owner = { id, isRunning };
  return {
    commandRegistry: own(commandRegistry, owner),
    dialogRegistry: own(dialogRegistry, owner, adoptDialog),
    panelRegistry: own(panelRegistry, owner, adoptPanel),
    menuRegistry: own(menuRegistry, owner, adoptMenuItem),
    statusBarRegistry: own(statusBarRegistry, owner, adoptStatusBarItem),
    nodeComponentRegistry: own(nodeComponentRegistry, owner, adoptNodeComponent),
    readExtensionState,
    patchExtensionState,
    api: (await loadUpperParts()).api,
  };
}
