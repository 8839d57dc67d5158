// How people say that they have told everything. Each pattern is held against the whole reply, without its last full stop.

export function trimSentenceEnd(reply: string): string {
  return reply.trim().replace(/[。.!！?？]+$/, '')
}

const whole = (...parts: string[]): RegExp => new RegExp(`^(?:${parts.join('')})$`)

const SEPARATOR = '[，,\\s]*'
const ORGANISE = '开始整理(?:故事|素材)?'
const NEXT_STAGE = '进入下一个?阶段'

export const INTERVIEW_FINISH_REPLY_PATTERN = whole(
  '差不多了|就这些|讲完了|先到这里|可以写了|开始写小说|开始整理|开始整理故事|写吧|完成采访|结束采访|我想生成故事文稿了',
)

export const INTERVIEW_CONSENT_REPLY_PATTERN = whole(
  '好|好的|嗯|行|可以|开始整理|开始整理故事|开始吧',
  '|结束采访[，, ]?并?开始整理(?:故事)?',
  '|完成采访[，, ]?并?开始写小说',
)

export const FINISH_AND_WRITE_PATTERN = whole(`(?:完成|结束)采访${SEPARATOR}(?:并|然后)?开始写小说吧?`)

export const FINISH_INTERVIEW_INTENT_PATTERN = whole(
  '(?:我觉得|我想|我们|咱们|今天|现在|已经|那就|可以|请|就|先|我)*',
  '(?:',
  `(?:结束|完成)(?:这次)?采访(?:${SEPARATOR}(?:并|然后)?(?:${NEXT_STAGE}|${ORGANISE}))?`,
  '|(?:采访|故事)?(?:讲|说|聊|采访)得?(?:差不多了|完了|到这里|到这儿)',
  `|到这里|到这儿|${NEXT_STAGE}|${ORGANISE}|开始写小说`,
  ')(?:了吧|了|吧)?',
)

export const WRITE_NOVEL_REQUEST_PATTERN = whole(
  `(?:(?:不用|不要|不再)(?:继续)?采访了?${SEPARATOR})?`,
  '我?(?:要|想)(?:开始)?写小说(?:了|吧)?',
)

export const WRITE_FOR_ME_PATTERN = whole('(?:请|麻烦你|麻烦您)?(?:帮我|替我|给我)(?:开始)?写(?:小说|故事)?(?:吧|了)?')

export const STORY_TOLD_PATTERN = whole(
  '我?(?:要|想)(?:讲|说)的(?:内容|故事|话)就?(?:到这里|到这儿|到这|这些)(?:了|吧)?',
)

export const INTERVIEW_DONE_PHRASE_PATTERN = whole(
  '(?:好|好的|好啊|好呀|可以|可以的|可以了|没问题|嗯|嗯嗯|是|是的|对|对的|行|确认|同意|开始吧|就这么办',
  `|${ORGANISE})`,
  `(?:${SEPARATOR}(?:${ORGANISE}|开始吧|继续整理(?:故事|素材)?|继续|请开始|就这样|麻烦你了))?`,
  '[吧啊呀。！!]?',
)

/** Asks for the interview as a file, where the server knows no other end. */
const M1_FINISH_PHRASES = ['开始写小说', '完成采访，开始写小说', '导出']

export const isM1FinishText = (text: string): boolean =>
  M1_FINISH_PHRASES.includes(trimSentenceEnd(text).replaceAll(',', '，'))
