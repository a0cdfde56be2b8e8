// Checks what a page sends when it asks for a template.
import type { TemplateReviewDownloadRequest } from '../bridge/templateRecords.ts';
import { is64Hex, isTemplateId } from './rules.ts';
import { isRecord } from '../unknownValues.ts';

const hasOnly = (request: unknown, keys: string[]): request is Record<string, unknown> =>
  isRecord(request) && Object.keys(request).every((key) => keys.includes(key));

export function templateDownloadRequestId({ requestId }: { requestId?: unknown }): string | undefined {
  if (requestId === undefined || isTemplateId(requestId)) return requestId;
  throw new Error('模板下载 requestId 不合法');
}

export function templateDownloadId(request: unknown): string {
  if (!hasOnly(request, ['templateId', 'requestId']) || !isTemplateId(request.templateId)) {
    throw new Error('模板下载只接受 templateId');
  }
  templateDownloadRequestId(request);
  return request.templateId;
}

export function templateReviewDownloadRequest(request: unknown): TemplateReviewDownloadRequest {
  const keys = ['templateId', 'ticket64hex', 'requestId'];
  if (!hasOnly(request, keys) || !('templateId' in request) || !is64Hex(request.ticket64hex)) {
    throw new Error('审核模板下载只接受 templateId 和 64 位小写十六进制 ticket64hex');
  }
  const templateId = templateDownloadId({ templateId: request.templateId });
  const requestId = templateDownloadRequestId(request);
  return { templateId, ticket64hex: request.ticket64hex, ...(requestId && { requestId }) };
}
