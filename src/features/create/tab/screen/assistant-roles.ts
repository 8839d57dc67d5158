/** What somebody talks with, by the preset of the chat. */
export const ASSISTANT_ROLES: Readonly<Record<string, string>> = {
  'novel-architect': 'AI小说构架师',
  'story-curator': 'AI故事资产整理师',
}
