/*
 * Fills in and saves the form for a local model in the agent panel, with the backend's /v1 address
 * as base URL; the key field must be empty again afterwards.
 */
import { expect, type Page } from '@playwright/test';
import type { DevBackend } from '../tools/dev-backend/server.ts';

/** Makes the stand-in backend the author's own model endpoint, which needs no sign-in. */
export async function connectOwnModel(page: Page, backend: DevBackend): Promise<void> {
  await page.getByTitle('切换底层智能体模型').click();
  await page.getByRole('menu').getByText('本地', { exact: true }).click();
  await page.getByLabel('Base URL').fill(`${backend.url}/v1`);
  // Tab leads from the base URL to the model name, which is typed into the focused field.
  await page.keyboard.press('Tab');
  await page.keyboard.type('my-model');
  await page.getByLabel('API Key').fill('my-secret');
  await page.getByRole('button', { name: '保存并使用本地模型' }).click();
  await expect(page.getByLabel('已保存，留空不改')).toHaveValue('');
  await page.keyboard.press('Escape');
}
