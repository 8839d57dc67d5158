const CHINESE = /\p{Script=Han}/u

export const isChinese = (text: string): boolean => CHINESE.test(text)

/** What a server or a library says in another language is for engineers. Gives the fallback in its place. */
export const chineseTextOr = (text: unknown, fallback: string): string =>
  typeof text === 'string' && isChinese(text) ? text : fallback
