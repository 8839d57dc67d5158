/**
 * Gives the trimmed title, or 未命名对话 when it is empty or only spaces.
 */
export const shownChatTitle = ({ title }: { title: string }): string => title.trim() || '未命名对话'
