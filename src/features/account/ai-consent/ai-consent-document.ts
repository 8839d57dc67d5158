/**
 * Holds the statement shown before sign-in, with one section per use that names recipient, data
 * and purpose. The digest in `aiConsentAcceptance` is the SHA-256 of this object's
 * `JSON.stringify` text in UTF-8, so the order of keys and sections counts as much as the wording.
 */
const DEEPSEEK = 'DeepSeek（杭州深度求索人工智能基础技术研究有限公司）'
/**
 * Three sections name this recipient, so one edit here alters all three and with them the digest.
 */
const VOLCANO = '火山引擎（北京火山引擎科技有限公司）'

/** What people agree to before their material goes to AI services. Any change needs a new version and digest. */
export const AI_CONSENT_DOCUMENT = {
  version: 'ai.login.v1',
  title: 'AI 服务与数据使用',
  intro: 'Tavlo会使用外部 AI 服务，帮助您整理回忆、创作故事并生成相关内容。请在登录前阅读以下说明。',
  sections: [
    {
      title: '文字创作与故事建议',
      recipient: DEEPSEEK,
      data: '您提交的文字、本次任务的对话上下文、故事素材、作品信息和章节片段。',
      purpose: '用于创作对话、撰写和修改故事，以及提供标题等文字建议。',
    },
    {
      title: '语音转写与朗读',
      recipient: VOLCANO,
      data: '用于转写的录音和音频参数；用于朗读和配音的文字、所选音色标识和合成参数。',
      purpose: '用于将您的讲述转换为文字，以及生成朗读和配音音频。',
    },
    {
      title: 'AI 封面生成',
      recipient: VOLCANO,
      data: '作品名称、简介、类型、标签，以及对封面的文字描述。',
      purpose: '用于为作品生成封面图片。',
    },
    {
      title: '克隆音色',
      recipient: VOLCANO,
      data: '您提交并授权的声音样本、音频格式、音色标识和合成文字。',
      purpose:
        '用于制作和使用克隆音色。声音样本可能包含生物识别信息，请先取得说话人的同意；素材授权仍按其单独流程进行。',
    },
    {
      title: '后台故事推荐',
      recipient: DEEPSEEK,
      data: '已有的故事、素材，以及推荐任务所需的上下文。',
      purpose: '在您使用过相关功能后，由后台任务生成次日的故事建议。',
    },
  ],
  notice:
    '您提交的内容可能包含您本人或他人的个人信息，请只提交功能所需且您有权使用的内容。同意本说明不会一次性上传全部数据；每项功能仅在运行时发送其所需的数据。',
  permissionNotice: '相机、麦克风等设备权限会在功能需要时单独征求您的同意，同意本说明不能代替系统授权。',
  confirmation: '点击“同意并继续登录”，即表示您同意用户协议、隐私政策和本页所述的 AI 数据处理。不同意则无法登录。',
  acceptText: '同意并继续登录',
  declineText: '不同意，返回',
} as const
