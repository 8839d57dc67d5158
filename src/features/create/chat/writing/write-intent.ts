const WISHES = [
  '开始写',
  '可以写了',
  '写吧',
  '帮我写',
  '现在写',
  '生故事',
  '生成故事',
  '写故事',
  '生小说',
  '生成小说',
  '写小说',
  '开始生成',
]
const REFUSALS = ['不想写', '先不写', '不用写', '别写', '不写了', '暂不写']

/** Whether somebody asks in the chat to have their story written. */
export function isWriteIntent(text: string): boolean {
  const words = text.replace(/\s/g, '').replace(/[。！？!?.,，、]+$/, '')
  return !REFUSALS.some((refusal) => words.includes(refusal)) && WISHES.some((wish) => words.includes(wish))
}
