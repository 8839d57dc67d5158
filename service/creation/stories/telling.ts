import type { ChatMessage } from '../creation-world'
import { listen } from '../interviewer/listen'

/** What a story is made of: who and what came up, and the teller's own words. */
export interface Telling {
  who: string
  where: string
  when: string
  thing: string
  quotes: readonly string[]
}

const LONGEST_QUOTE = 60

export function readTelling(messages: readonly ChatMessage[]): Telling {
  const texts = messages
    .filter(({ role }) => role === 'user')
    .map(({ text, voice }) => (voice?.transcript ?? text).trim())
    .filter((text) => text.length >= 6)
  const heard = texts.map(listen)
  const first = (name: 'who' | 'where' | 'when' | 'thing'): string | undefined =>
    heard.map((one) => one[name]).find((word) => word !== undefined)
  return {
    who: first('who') ?? '那个人',
    where: first('where') ?? '老地方',
    when: first('when') ?? '那一年',
    thing: first('thing') ?? '那句话',
    quotes: texts.map(shorten),
  }
}

function shorten(text: string): string {
  const plain = text.replace(/\s+/g, '').replace(/[。！？]+$/, '')
  const characters = Array.from(plain)
  return characters.length > LONGEST_QUOTE ? `${characters.slice(0, LONGEST_QUOTE).join('')}……` : plain
}

/** The teller's words, one after the other and from the start again, so that every chapter has some. */
export const quoteFrom = ({ quotes, who }: Telling, index: number): string =>
  quotes[index % Math.max(1, quotes.length)] ?? `我想讲讲${who}`

export const titleOf = ({ who, thing }: Telling): string => `${who}的${thing}`

export const summaryOf = ({ when, where, who, thing }: Telling): string =>
  `${when}的${where}，${who}把没说出口的话，都放进了${thing}里。`

/** "{who}" and the like, as the teller called them. */
export const fillIn = (text: string, telling: Telling): string =>
  text
    .replace(/\{(who|where|when|thing)\}/g, (_, name: 'who' | 'where' | 'when' | 'thing') => telling[name])
    .replace(/\{(\d)\}/g, (_, index: string) => quoteFrom(telling, Number(index)))
