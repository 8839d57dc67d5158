/*
 * Fills a creation world with finished conversations. addSampleChats makes a chat for each sample
 * and plays its lines through exchange one at a time, which adds the interviewer's reply to each.
 * Message ids and numbers follow from the chat id and the position, so they stay the same from run
 * to run; only the times move with the present.
 */
import { findSamplePerson } from '../people'
import type { Chat, ChatMessage, CreationWorld } from './creation-world'
import { reply, startInterview } from './interviewer/interview'

const DAY_MS = 24 * 3_600_000

/** What somebody has told. The interviewer's side follows from it, the same after every restart. */
const ABOUT_GRANDMA = [
  '我想讲讲我外婆。她走了三年，我一直没有好好哭过。',
  '小时候我住在灯笼巷，她开一间修伞的铺子。',
  '每次下雨，她都撑着一把红伞来接我放学。',
  '那把伞总是往我这边歪，她右边的肩膀常年是湿的。',
  '我说伞偏心，她说伞不偏心，是人偏心。',
  '有一回雨特别大，她来晚了，我冲她发了脾气。',
  '她一句话也没说，蹲下来给我系鞋带，头发上全是水。',
  '后来我去外地上大学，每个星期六给她打电话。',
  '她不会用手机，就早早坐在电话机旁边等，有时候一等一下午。',
  '有一个星期六我在看电影，忘了打。',
  '那是最后一个星期六。',
  '回去收拾东西，伞还挂在门后第三颗钉子上，干的。',
  '伞柄里头有东西在响，像一粒米。',
  '我拧开来，是一颗红豆，用我小学的作业纸包着。',
  '作业纸上是我写的字：外婆，今天不下雨，你不用来。',
]

const ABOUT_THE_SHOP = [
  '上次讲到那颗红豆，今天想接着讲铺子。',
  '铺子在十七号，招牌缺了一点，“修伞”变成了“修人”。',
  '街坊都说改得好，她也就一直没有补。',
  '来修伞的什么人都有，有个老先生每个月来一次，伞从来没有坏过。',
  '她每次都收下，擦一擦，第二天再还给他。',
]

/** Long enough to scroll through for a while. */
function longTalk(): string[] {
  const seasons = ['春天', '夏天', '秋天', '冬天']
  const things = ['油纸伞', '黑布伞', '断了骨的旧伞', '小孩的透明伞', '戏台上的花伞']
  const visitors = ['卖豆腐的王婶', '修表的老何', '算命的老杜', '戴眼镜的邮递员', '隔壁的小姑娘', '撑船的老魏']
  const deeds = [
    '坐在门口讲了一下午自己年轻的时候',
    '非要拿一块豆腐抵工钱',
    '把伞忘在柜台上，半年后才想起来',
    '站在檐下看雨，一句话也没说',
    '问她能不能把名字绣在伞边上',
  ]
  // The lists have 4, 5 and 6 entries, so season, umbrella and visitor come together in a new
  // combination for all 60 lines. Steps of 3 through the deeds still reach all five, in the order
  // 0, 3, 1, 4, 2. Index 7, the eighth umbrella, takes season 3, thing 2, visitor 1 and deed 1.
  return Array.from({ length: 60 }, (_, index) => {
    const [season, thing] = [seasons[index % 4], things[index % 5]]
    return `第${index + 1}把记得的伞，是${season}送来的一把${thing}。${visitors[index % 6]}${deeds[(index * 3) % 5]}。`
  })
}

interface SampleChat {
  chatId: string
  title: string
  /**
   * The name that findSamplePerson looks up, not a user id.
   */
  owner: string
  daysAgo: number
  told: readonly string[]
  /**
   * The chatId of the conversation that this one carries on.
   */
  continues?: string
}

const SAMPLES: readonly SampleChat[] = [
  { chatId: 'chat-grandma-1', title: '外婆的红伞', owner: 'linwan', daysAgo: 40, told: ABOUT_GRANDMA },
  {
    chatId: 'chat-grandma-2',
    title: '修伞铺里的人',
    owner: 'linwan',
    daysAgo: 12,
    told: [...ABOUT_THE_SHOP, ...longTalk()],
    continues: 'chat-grandma-1',
  },
  {
    chatId: 'chat-night-shift',
    title: '夜班的月亮',
    owner: 'guyun',
    daysAgo: 1,
    told: ['昨天夜班，有个老人问我，月亮是不是也会发烧。', '我说会的，所以它今天这么红。'],
  },
]

/**
 * What is passed in is spread last and replaces the defaults, even where a field is given as
 * undefined. The message list, turns and intents are new for each chat and never shared.
 */
export function createChat(chat: Pick<Chat, 'chatId' | 'ownerId' | 'createdAt'> & Partial<Chat>): Chat {
  const interview = startInterview(chat.chatId)
  return { conversationId: null, title: '', messages: [], interview, turns: new Map(), intents: [], ...chat }
}

export function addSampleChats({ chats }: CreationWorld, nowMs = Date.now()): void {
  for (const sample of SAMPLES) {
    const { chatId, title, owner, told, continues } = sample
    const startMs = nowMs - sample.daysAgo * DAY_MS
    const ownerId = findSamplePerson(owner)?.userId ?? ''
    const chat = createChat({ chatId, ownerId, title, continues, createdAt: new Date(startMs).toISOString() })
    // Each exchange has to be pushed before the next one is made, since exchange numbers its
    // messages by how many are already there. Lines start three minutes apart, so the third comes
    // six minutes after startMs.
    for (const [index, text] of told.entries()) chat.messages.push(...exchange(chat, text, startMs + index * 180_000))
    chats.set(chatId, chat)
  }
}

function exchange(chat: Chat, text: string, atMs: number): ChatMessage[] {
  // Numbers start at 1 and each exchange takes two, so the person's messages are odd and the
  // replies even: the third line is message 5 and its reply 6.
  const seq = chat.messages.length + 1
  const userMessageEventId = `${chat.chatId}-m${seq}`
  const told: ChatMessage = {
    seq,
    role: 'user',
    text,
    userMessageEventId,
    createdAt: new Date(atMs).toISOString(),
    inputAttemptId: `${userMessageEventId}-attempt`,
    clientRequestId: `${userMessageEventId}-attempt`,
  }
  // Dated eight seconds after the line it answers, well before the next line, so the times rise
  // along with seq.
  const answer: ChatMessage = {
    seq: seq + 1,
    role: 'assistant',
    replyToUserMessageEventId: userMessageEventId,
    text: reply(chat.interview, text),
    createdAt: new Date(atMs + 8000).toISOString(),
  }
  return [told, answer]
}
