/** What can be told of a story before anybody has understood it: who, where, when, a thing, and how it felt. */
export interface Heard {
  who?: string
  where?: string
  when?: string
  thing?: string
  feeling?: Feeling
}

const FEELINGS = {
  grief: /去世|走了|不在了|离开了|葬礼|哭|眼泪|难过|伤心|舍不得|想他|想她/,
  regret: /后悔|遗憾|对不起|来不及|要是当时|如果当时/,
  fear: /害怕|好怕|慌|紧张|不敢/,
  anger: /生气|吵架|委屈|凭什么|骂/,
  warmth: /温暖|感动|谢谢|心疼|照顾|拥抱|陪着/,
  joy: /开心|高兴|笑|幸福|激动|好玩/,
}
export type Feeling = keyof typeof FEELINGS

const KIN =
  '外婆|外公|姥姥|姥爷|奶奶|爷爷|爸爸|妈妈|父亲|母亲|老爸|老妈|姐姐|哥哥|弟弟|妹妹|姑姑|舅舅|叔叔|阿姨|老师|同桌|同学|师傅|邻居|朋友|闺蜜|丈夫|妻子|老公|老婆|女儿|儿子|爱人|同事|老板'
const PERSON = new RegExp(KIN)
const NAME = /叫(?:做)?((?![我你他她它什不])[一-龥]{2,3}?)(?=[，。！？、 的]|$)/
const PLACE = /[一-龥]{1,4}(?:村|街|巷|镇|车站|站台|码头|学校|小学|中学|大学|医院|工厂|河边|海边|县城|老家)/
const PLACE_PREFIX = /^.*(?:在|到|去|从|回|往|住|来|那|这|我们|的|了|是)/
const TIME =
  /\d{4}年|[一二三四五六七八九十两\d]{1,3}(?:岁|年级|年前)(?:那年)?|小时候|年轻的时候|去年|前年|高中|初中|除夕|过年|(?:那年)?(?:春天|夏天|秋天|冬天)|那年/
/** "一把红伞" and "一件没做完的旗袍": how it looks, and what it is. */
const COUNTED =
  /[一两几那这](?:把|张|件|封|只|条|碗|本|辆|双|盒|顶|块|台|盏|颗|枚|朵|杯|首|间)(?:[一-龥]{1,4}的)?([红黄蓝绿白黑金银新旧老破大小]?)([一-龥]+)/
/** Words with which a sentence goes on after the name of a thing: "红伞来接我". */
const AFTER_THING =
  /^(?:[我你他她它这那在是有还早现总从没不就也都已很后过里停走跟]|一直|(?:来|去|往|给|被|叫|挂|压|放|夹|掉|断|坏|丢|送|陪|化|说|用|开)[在进]?$)/

const words = new Intl.Segmenter('zh', { granularity: 'word' })

export function listen(text: string): Heard {
  const where = PLACE.exec(text)?.[0].replace(PLACE_PREFIX, '')
  return {
    who: NAME.exec(text)?.[1] ?? PERSON.exec(text)?.[0],
    where: where && where.length > 1 ? where : undefined,
    when: TIME.exec(text)?.[0],
    thing: findThing(text),
    feeling: Object.entries(FEELINGS).find(([, signs]) => signs.test(text))?.[0] as Feeling | undefined,
  }
}

/** A noun that is counted is a thing. The dictionary knows many only in parts, such as "马灯", and half a name is worse than none. */
function findThing(text: string): string | undefined {
  const [, look = '', rest = ''] = COUNTED.exec(text) ?? []
  const parts = [...words.segment(rest)].map(({ segment }) => segment)
  const end = parts.findIndex((part, index) => index > 0 && AFTER_THING.test(part))
  const noun = parts.slice(0, end < 0 ? undefined : end).join('')
  return /^[^一了着过的叫]{1,5}$/.test(noun) ? look + noun : undefined
}

/** A few of the speaker's own words, to show that they were heard. */
export function quote(text: string, { who, thing }: Heard): string {
  const clauses = text.split(/[，。！？；、\s]+/).filter((clause) => clause.length >= 4 && clause.length <= 16)
  // Said back to them, a sentence about themselves would sound as if the interviewer spoke of themselves.
  const usable = clauses.filter((clause) => !/我/.test(clause))
  return usable.find((clause) => [who, thing].some((word) => word && clause.includes(word))) ?? usable.at(-1) ?? ''
}

export const isEvasive = (text: string): boolean =>
  text.trim().length < 6 || /^(?:不知道|没什么|忘了|随便|不想说|记不清)/.test(text.trim())

export const isQuestion = (text: string): boolean => /[?？]\s*$|^(?:你是谁|怎么开始|我该说什么)/.test(text.trim())
