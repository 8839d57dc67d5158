import { isEvasive, isQuestion, listen, quote, type Heard } from './listen'
import { ANSWERS, EASY_QUESTIONS, PATIENCE, QUESTIONS, REMARKS, TOPICS, type Topic } from './wordings'

/** What the interviewer has learnt in one chat, and what they have said there. */
export interface Interview {
  /** Tells chats apart, so that two of them don't go the same way. */
  chatId: string
  heard: Heard
  /** How many messages told something. */
  told: number
  replies: number
  asked: Topic[]
  said: string[]
}

export const startInterview = (chatId: string): Interview => ({
  chatId,
  heard: {},
  told: 0,
  replies: 0,
  asked: [],
  said: [],
})

const SUMMARY_EVERY = 5
const OFFER_END_AFTER = 8
const STAND_INS = { who: '那个人', where: '那个地方', thing: '那件东西' }
const OFFER_END = '讲到这儿，材料已经不少了。想停的时候，说一声“讲完了”就好。'

/** Answers a message: a few of its own words, a remark that fits the feeling, and one question. */
export function reply(interview: Interview, text: string): string {
  const now = listen(text)
  interview.replies += 1
  if (isQuestion(text)) return join(answerTo(text), ask(interview))
  if (isEvasive(text)) return join(pick(interview, PATIENCE), EASY_QUESTIONS[nextTopic(interview)])
  remember(interview, now)
  const opening = interview.replies % SUMMARY_EVERY === 0 ? summarize(interview) : respond(interview, text, now)
  const offer = interview.told === OFFER_END_AFTER ? OFFER_END : ''
  return join(opening, offer, ask(interview))
}

const join = (...parts: string[]): string =>
  parts
    .filter(Boolean)
    .reduce((text, part) =>
      text.endsWith('\n') ? text + part : `${text}${text && /\w$/.test(text) ? ' ' : ''}${part}`,
    )

/** A story is about the person who came into it first. */
function remember(interview: Interview, now: Heard): void {
  interview.told += 1
  const found = Object.entries(now).filter(([, word]) => word !== undefined)
  interview.heard = { ...Object.fromEntries(found), ...interview.heard }
}

function respond(interview: Interview, text: string, now: Heard): string {
  const own = quote(text, now)
  const remark = pick(interview, REMARKS[now.feeling ?? 'calm'])
  return own ? `“${own}”——${remark}` : remark
}

function summarize({ heard, told }: Interview): string {
  const lines = [
    ['人', heard.who],
    ['地方', heard.where],
    ['时候', heard.when],
    ['留下来的东西', heard.thing],
  ].flatMap(([label, word]) => (word ? [`- **${label}**：${word}`] : []))
  if (lines.length === 0) lines.push(`- 你已经讲了 ${told} 段，线头都在`)
  return `我先把听到的理一理：\n\n${lines.join('\n')}\n\n`
}

const answerTo = (text: string): string => ANSWERS.find(([sign]) => sign.test(text))?.[1] ?? ''

/** The first thing that is still unknown. Who a story is about may have been told without being asked for. */
function nextTopic({ asked, heard }: Interview): Topic {
  const isKnown = (topic: Topic): boolean =>
    asked.includes(topic) ||
    (topic === 'who' && heard.who !== undefined) ||
    (topic === 'scene' && heard.where !== undefined && heard.when !== undefined)
  return TOPICS.find((topic) => !isKnown(topic)) ?? TOPICS[2 + (asked.length % (TOPICS.length - 2))] ?? 'event'
}

function ask(interview: Interview): string {
  const topic = nextTopic(interview)
  interview.asked.push(topic)
  const { heard } = interview
  return pick(interview, QUESTIONS[topic]).replace(
    /\{(who|where|thing)\}/g,
    (_, name: keyof typeof STAND_INS) => heard[name] ?? STAND_INS[name],
  )
}

/** The choice follows from chat and turn. Nothing is said twice in a chat while there is something else to say. */
function pick(interview: Interview, texts: readonly string[]): string {
  const fresh = texts.filter((text) => !interview.said.includes(text))
  const choices = fresh.length > 0 ? fresh : texts
  const text = choices[hash(`${interview.chatId} ${interview.replies}`) % choices.length] ?? ''
  interview.said.push(text)
  return text
}

function hash(text: string): number {
  let value = 0x811c9dc5
  for (const character of text) value = Math.imul(value ^ (character.codePointAt(0) ?? 0), 0x01000193) >>> 0
  return value
}
