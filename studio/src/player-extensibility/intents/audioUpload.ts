/*
 * Uploads a recording in two requests: the first asks the backend for an upload URL, the second
 * puts the bytes there. The caller gets the address of the stored file, or a text that says which
 * step failed.
 */
import { recordingFormatOf } from '#core';
import { API_BASE } from '#studio/auth/fetchProxy.ts';
import { errorText } from '#studio/platform/errorText.ts';

/**
 * Check `success` first; the addresses exist only in the successful form.
 */
export type AudioUploadResult =
  | { success: true; uploadUrl: string; fileUrl: string; objectKey: string; mimeType: string; format: string }
  | { success: false; error: string };

/**
 * Everything is optional, because the answer is parsed without being validated.
 */
interface UploadTicket {
  success?: boolean;
  message?: string;
  data?: { uploadUrl?: string; fileUrl?: string; objectKey?: string };
}

const failed = (error: string): AudioUploadResult => ({ success: false, error });

/** Uploads a recording to a place from which the backend can load it. Failures are returned, not thrown. */
export async function uploadAudioBlobToOss(recording: Blob | null | undefined): Promise<AudioUploadResult> {
  if (!recording?.size) return failed('音频数据为空');
  // A blob without a type has an empty string here. The same type is sent in both requests, as a
  // signed URL can be bound to it.
  const mimeType = recording.type || 'audio/webm';
  const format = recordingFormatOf(mimeType);
  try {
    const signing = await fetch(`${API_BASE}/api/creator/agent/audio-upload-url`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      credentials: 'include',
      body: JSON.stringify({ ext: format, mimeType }),
    });
    // An answer that isn't JSON becomes null, so the failure below can still tell the HTTP status.
    const ticket = (await signing.json().catch(() => null)) as UploadTicket | null;
    const { uploadUrl, fileUrl = '', objectKey = '' } = ticket?.data ?? {};
    // A missing `success` is accepted, but a missing upload URL isn't.
    if (!signing.ok || ticket?.success === false || !uploadUrl) {
      return failed(ticket?.message || `获取直传签名失败 (${signing.status})`);
    }
    const stored = await fetch(uploadUrl, {
      method: 'PUT',
      headers: { 'Content-Type': mimeType },
      body: recording,
    });
    if (!stored.ok) return failed(`直传 OSS 失败 (${stored.status})`);
    return { success: true, uploadUrl, fileUrl, objectKey, mimeType, format };
  } catch (error) {
    return failed(`上传音频异常: ${errorText(error)}`);
  }
}
