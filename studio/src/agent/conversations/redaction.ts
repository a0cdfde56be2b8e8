/** Removes image data from messages and results. */
import type { AgentChatMessage } from '../loop/messages.ts';

const INLINE_IMAGE = /data:image\/[^\s"'<>\\)]+/gi;
const LOST_IMAGE_NOTE = '[临时图片未保存，需重新截图或重新附加工程图片才能再次观察。]';

export const redactImageData = (text: string): string => text.replace(INLINE_IMAGE, '[图片二进制已省略]');

export const imageSafeJsonReplacer = (_key: string, value: unknown): unknown =>
  typeof value === 'string' ? redactImageData(value) : value;

export const imageSafeValue = <T>(value: T): T =>
  value === undefined ? value : (JSON.parse(JSON.stringify(value, imageSafeJsonReplacer)) as T);

/** Removes the images from messages. If no project file holds a message's image, a note says that the image is lost. */
export const durableImageMessages = (messages: readonly AgentChatMessage[]): AgentChatMessage[] =>
  messages.map(({ images, ...message }) => {
    const isLost = images?.length && !/@assets\//i.test(message.content);
    const content = isLost ? `${message.content}\n${LOST_IMAGE_NOTE}` : message.content;
    return imageSafeValue({ ...message, content, fromAuthor: undefined });
  });
