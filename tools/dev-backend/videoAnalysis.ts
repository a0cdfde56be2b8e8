/*
 * Answers an upload with a fixed reply, in which only the text, cost and model key depend on the
 * form.
 */
import type { Routes } from './routes.ts';

const CREDITS_PER_FRAME = 1;

/** Sees nothing, but says which frames it was sent. */
export const videoAnalysisRoutes: Routes = {
  'POST /api/creator/agent/analyze-video': async ({ body, headers }) => {
    // `Response` parses the raw bytes, and rejects without the request's content type, which holds
    // the multipart boundary.
    const form = await new Response(new Uint8Array(body), {
      headers: { 'content-type': headers['content-type'] ?? '' },
    }).formData();
    // Plain text fields are dropped, so two frame files and one video file cost 3.
    const names = [...form.getAll('frames'), ...form.getAll('video')].flatMap((file) =>
      typeof file === 'string' ? [] : file.name,
    );
    return {
      body: {
        success: true,
        text: `看到了 ${names.join('、')}`,
        modelKey: form.get('modelKey') ?? 'dev-vision',
        usage: { promptTokens: 100, completionTokens: 20, totalTokens: 120 },
        costCredits: names.length * CREDITS_PER_FRAME,
      },
    };
  },
};
