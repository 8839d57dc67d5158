/*
 * Makes up the comments and reviews under a release from fixed texts. A hash of the releaseId
 * seeds one random source, and that source shuffles the people and the texts and sets the times,
 * so the same id brings the same result. Because the draws are shared, their order matters: adding
 * a text or a person, or moving a call, changes what stands under existing ids. Conversations are
 * laid down first, from the newest back, and the reviews follow.
 */
import { createHash } from 'node:crypto'
import { everybody } from './audience'
import { createDeck, createRandom } from './chance'
import type { KeptComment } from './kept-activity'

const AUTHOR = '作者：'

/**
 * What people say under a work, a conversation each: the comment, then its replies. "作者：" is said by the author of the
 * work, and a reply after "@" answers the one before it.
 */
const CONVERSATIONS: readonly string[] = [
  '最后那个回头，我等了整整一个冬天。\n我也是！她停下来那一秒我连呼吸都忘了\n作者：那天我们拍到凌晨四点，她说再来一次\n@所以用的是第几条？\n@作者：第一条 😂',
  '有没有人注意到，桌上那封信从头到尾没有拆开过？\n细节控上线！第一次出现的时候封口是朝下的\n天哪，我去重看了，真的\n@我也去了，背面还有半个指纹\n作者：看得真仔细。答案在后面，不剧透 🤫',
  '陪我妈一起看的，她平时只看戏曲，今天催我点下一集。\n哈哈哈我妈已经看到我前面去了\n阿姨眼光好',
  '你们都在哪里看的？我先来：成都，下雨，火锅店门口等位。\n重庆，轻轨上，坐过了两站\n杭州，书店二楼靠窗\n哈尔滨，被窝里，外面零下二十六度\n广州，加班，别告诉我老板\n兰州，等牛肉面\n青岛，海边，风把耳机线吹成麻花\n西安，城墙根下，旁边大爷在唱秦腔\n昆明，阳台，猫坐在我腿上\n上海，地铁十号线\n南京，法国梧桐下面，落了一身毛毛\n厦门，渡轮，信号一格\n长沙，奶茶店排队，第四十三位\n拉萨，氧气瓶陪着我\n武汉，早餐摊，热干面坨了\n苏州，评弹馆散场以后\n沈阳，澡堂大厅，搓完才来的\n桂林，船家请我吃了个沙田柚\n呼伦贝尔，羊在看我看剧\n深圳，工位底下，充电线不够长\n大理，客栈停电，用的最后百分之八的电\n北京，胡同里，邻居家的鸽子飞了两圈\n合肥，图书馆，忍笑忍到肚子疼\n福州，外婆家，她问我哭什么\n贵阳，等一碗丝娃娃\n@你们城市的人都好会吃',
  '台词太会了：“伞可以借你，路得你自己走。” 抄在本子上了。\n作者：这句是我奶奶说的，她要是知道有人抄，会高兴一整天\n@请替我们谢谢奶奶！',
  '凌晨两点看完，现在躺着睡不着，请问下一部什么时候？\n同失眠，我们建个群吧\n已经开始二刷了',
  '他不是坏人，他只是一直没有等到有人问他一句“累不累”。\n这条评论我要收藏\n不同意，他骗过她三次，三次\n@可是第三次是为了把票让给她啊\n@……你说得对，我收回',
  '配乐一响起来我就知道要哭了。求歌名！\n同求\n作者：是我们自己写的，小样放在主页了',
  '前面觉得慢，看到第三遍才明白，每一处慢都在等后面那一下。',
  '猫演得最好，没有之一。\n它那个眼神，明明什么都知道\n建议给猫加戏\n作者：已经谈好片酬：三个罐头',
  '我爷爷也有一把这样的钥匙，他走以后我们一直没找到那扇门。\n抱抱你\n也许不用找到，留着就很好',
  '这个转折我愿称之为年度最佳，手里的薯片掉了一地。\n你的薯片还好吗\n@牺牲得很值',
  '短短几分钟讲了别人四十集的事。\n而且没有一句废话',
  '看第一遍：她好冷漠。看第二遍：她怎么忍得住的。',
  '第一次给短剧写这么长的评论。我和女主做过一样的事：把车票改签了四次，最后还是没有上车。看到她站在站台上，我突然觉得那年的自己也没有那么糟。谢谢你们没有让她追上去，也没有让她后悔。有些人就是用来好好告别的。\n看哭了，祝你现在一切都好\n作者：我把这条念给全组听了，大家安静了很久。谢谢你\n@谢谢你们。我明天就去买票，这次是去看海 🌊',
  '颜色太舒服了，每一帧都想拿来当壁纸。\n那盏灯的橙色我调了一晚上都没调出来\n@滤镜再降一点点饱和度试试',
  '弹幕里说的“注意她的左手”是什么意思？\n她说谎的时候会转戒指\n@！！！我得从头再看一遍',
  '刚失恋，来看别人谈恋爱，结果哭得更凶了。\n抱一下，明天会好一点的\n@一周后回来：真的好一点了',
  '我宣布，卖面的大叔是全剧最有智慧的人。\n“汤要趁热，话也是。” 我服了\n求大叔单人番外',
  '作为山城人，认证：那个楼梯真的有那么长。\n膝盖替大家确认过了',
  '有没有觉得最后一幕的雨声，和第一幕是同一场？\n作者：你是第一个发现的人 👏\n@我要截图裱起来！！！',
  '路人进来看了一眼，两个小时没了。',
  '看完给三年没联系的朋友发了消息，她回我了。\n啊啊啊啊这是今天最好的消息\n然后呢然后呢\n@约了周六吃饭，紧张得在选衣服',
  '预算不高，但是用心都在画面里了，支持小团队。\n作者：谢谢！灯是借的，雨是真的',
  '全员演技在线，尤其是奶奶，一句台词没有，我哭了十分钟。',
  '请编剧出来解释一下，为什么要在我吃饭的时候放这一段。\n米饭都咸了',
  '男二等了七年，就换来一句“你还在啊”。\n他笑得越温柔我越难受\n男二粉集合 🙋\n到！',
  '反派那一笑，我把手机扔出去了（现在屏幕裂了）。\n节哀\n演员本人看到会很骄傲的',
  '看完终于明白为什么叫这个名字了。\n为什么？我没懂\n@第一个字和最后一个字连起来读',
  '😭😭😭😭😭😭',
  '哈哈哈哈哈哈那只鸭子到底是谁放进去的\n没有鸭子这部剧就不完整\n作者：是场务的鸭子，它自己走进来的，我们没有舍得剪',
  '建议大家戴耳机看，左耳和右耳听到的不是同一句话。',
  '我女儿五岁，问我“那个姐姐为什么不回家”。我想了很久。',
  '今天生日，看到他们在一起，就当收到礼物了 🎂\n生日快乐！！\n生日快乐呀\n生日快乐，愿你也被这样认真喜欢',
  '理智上知道他们不会在一起，手还是很诚实地点了下一集。',
  '从原著过来的，没有失望。删掉的那段比拍出来还好。\n书里那段更虐，慎入',
  '医学生说一句：那个急救动作是标准的，看得出做了功课。\n作者：请了急诊科的老师在现场，教了我们一下午',
  '她最后没有哭，所以我替她哭了。',
  '求求了，给他们一个好结局吧，我可以多看十遍广告。\n我二十遍',
  '这条留给明天的我：别再熬夜了，快去睡。\n来自昨天的你的问候：又熬了吗\n@……又熬了',
  '片尾那张老照片是真的吗？\n作者：是的，照片里是我外公和外婆，1968 年\n太好看了，他们一定很相爱',
  '看到第 3 秒就点了收藏，事实证明我的直觉很准。',
  '我在片场隔壁开早餐店！他们每天来买二十个包子，没想到拍的是这个。\n哇，历史的见证者\n包子是什么馅的？\n@白菜粉条，导演要加辣',
  '终于有一部剧，让两个人好好把话说完了。\n太难得了，我以为又要误会三十集',
  '有一说一，中间那段节奏可以再紧一点，其他都很好。\n作者：收到，下一部一定改进！',
  '声音控表示，旁白一开口我就跪了。\n像冬天喝了一口热的',
  '没有人说那碗面吗？看饿了，现在去煮。\n多放点葱\n@放了，还卧了个蛋 🍜',
  '考研倒计时三十天，看完这个再背一页书。加油！\n加油！一定上岸\n去年的我也是这样，今年在学校里给你加油',
  '她把灯关掉又打开，三次。和小时候妈妈等我回家的暗号一样。',
  '已经推荐给办公室所有人了，下午没有一个人在干活。\n老板：我也在看',
]

/** Reviews with their stars. */
const REVIEWS: readonly string[] = [
  '5 克制又滚烫。它没有教我们怎么爱一个人，只是让两个人把伞往对方那边多挪了一寸。',
  '5 剧本扎实，每个道具都有去处。第三次出现的那把钥匙，让前面所有的沉默都有了声音。',
  '4 前半段偏慢，后半段封神。配乐和雨声剪得特别好，建议戴耳机。',
  '5 一口气看完，然后在沙发上坐了很久。好久没有一部短剧让我想给家里打电话了。',
  '4 演员很稳，尤其是没有台词的那几场。扣一星给结尾的旁白，其实不说更好。',
  '3 画面很美，故事有点熟。喜欢配角多过主角，希望面摊大叔能有自己的故事。',
  '5 细节太多，值得二刷。第一遍看人，第二遍看桌上的东西。',
  '4 小成本，大诚意。看得出每个人都在认真做一件小事。',
  '5 爸爸陪我看的，他说年轻的时候也这样等过一个人。我第一次听他说起。',
  '2 不是我的菜，节奏太慢了，但尊重喜欢它的人。',
  '5 台词像生活里偷听来的，没有一句在演。',
  '4 反转很聪明，回头看处处是伏笔，就是中间那场雨下得太久了。',
  '5 看完把通讯录翻了一遍。谢谢编剧，没有让任何人变成坏人。',
  '3 人物动机再多给一点就更好了，期待下一部。',
  '5 灯光、颜色、声音都在讲故事，短剧也可以有电影的呼吸。',
  '4 哭是哭了，但哭完心里是暖的。',
]

/**
 * A fixed moment instead of the clock, since times would otherwise shift with each start. Date.UTC
 * counts months from 0, so 11 is December.
 */
const NEWEST_MS = Date.UTC(2026, 11, 22, 13, 40)
const HOUR_MS = 3_600_000

/** Always the same for one release, so that links and notices find them after a restart. */
export function makeComments(releaseId: string, ownerId = ''): KeptComment[] {
  // The first four bytes become the seed, and the first ten hex digits go into the comment ids.
  const hash = createHash('sha256').update(releaseId).digest()
  const random = createRandom(hash.readUInt32LE())
  // The owner is left out of the deck, so they speak only in the lines marked for them. Nobody is
  // dealt twice until the deck has run out.
  const people = createDeck(
    everybody.map(({ userId }) => userId).filter((userId) => userId !== ownerId),
    random,
  )
  const talk = createDeck(CONVERSATIONS, random)
  const review = createDeck(REVIEWS, random)
  const name = hash.toString('hex').slice(0, 10)
  const all: KeptComment[] = []
  let atMs = NEWEST_MS - random() * 3 * HOUR_MS

  function say(
    part: Omit<KeptComment, 'commentId' | 'releaseId' | 'createdAt' | 'state'>,
    saidAtMs: number,
  ): KeptComment {
    // The number is the place in the list, so it has to be read before the push.
    const commentId = `cm-${name}-${all.length + 1}`
    // Cuts the time down to whole seconds.
    const createdAt = new Date(Math.floor(saidAtMs / 1000) * 1000).toISOString()
    const comment: KeptComment = { ...part, commentId, releaseId, createdAt, state: 'visible' }
    all.push(comment)
    return comment
  }

  /** An answer to an answer comes from the person whom that one was for. */
  function converse([opening = '', ...answers]: string[]): void {
    const plain = { kind: 'basic', rating: null } as const
    const root = say({ ...plain, authorId: people(), body: opening }, atMs)
    // last is the latest thing said, and meant is the one that it answered. At the start both are
    // the opening comment.
    let [last, meant] = [root, root]
    for (const [index, line] of answers.entries()) {
      const isBack = line.startsWith('@')
      const body = line.replace('@', '')
      const parent = isBack ? last : root
      // Take an opening by A, a reply by the author, then two lines with "@". The first is spoken
      // by A, whom the author had answered, and hangs under the author's reply. The second is
      // spoken by the author again and hangs under A's question.
      const speaker = isBack ? meant.authorId : people()
      // Without a known owner an ordinary speaker says the author's line, and the prefix is still
      // removed below.
      const authorId = body.startsWith(AUTHOR) && ownerId ? ownerId : speaker
      const answer = { ...plain, authorId, body: body.replace(AUTHOR, ''), rootId: root.commentId }
      // Replies follow the opening at steps of seven minutes, the first after 7 and the fourth
      // after 28. rootId stays the opening comment however deep the parent lies.
      last = say({ ...answer, parentId: parent.commentId }, atMs + (index + 1) * 7 * 60_000)
      meant = parent
    }
  }

  // A fraction left over still gives one more round, so this runs 24 to 48 times. CONVERSATIONS
  // holds more than that, so none is repeated under a release.
  for (let count = 24 + random() * 24; count > 0; count -= 1) {
    converse(talk().split('\n'))
    // Goes back between 0.4 and 9.4 hours for the next conversation.
    atMs -= (0.4 + random() * 9) * HOUR_MS
  }
  // Runs 6 to 16 times, and REVIEWS has 16 entries. A longer loop would start the deck anew and
  // repeat some.
  for (let count = 6 + random() * 10; count > 0; count -= 1) {
    // Splits at the first space only, as the group takes in the rest of the line: "5 abc def"
    // gives "5" and "abc def".
    const [rating, body] = review().split(/ (.*)/)
    say({ kind: 'drama_review', rating: Number(rating), authorId: people(), body: body ?? '' }, atMs)
    // Reviews start where the conversations ended, at the oldest point, and move forward by 11
    // hours each.
    atMs += 11 * HOUR_MS
  }
  return all
}
