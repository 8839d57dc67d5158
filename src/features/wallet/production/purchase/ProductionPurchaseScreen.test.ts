/*
 * Mounts the purchase screen with sample props, one named state at a time, and checks the texts,
 * the buttons and the events that come out of it. No server takes part: a press is followed no
 * further than the event that the screen emits. Single props are laid over a sample where a test
 * needs a variation.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import samples from '../../../../../dev/screens/samples/production-purchase'
import type { ProductionQuote } from '../production-quote'
import ProductionPurchaseScreen from './ProductionPurchaseScreen.vue'
import { wordCountText } from './quote-texts'

const { states } = samples.ProductionPurchaseScreen
type Given = InstanceType<typeof ProductionPurchaseScreen>['$props']
/**
 * The extra props come last in the spread, so they win over those of the sample.
 */
const open = (state: string, more: object = {}) =>
  mount(ProductionPurchaseScreen, { props: { ...states[state], ...more } as unknown as Given })
type Screen = ReturnType<typeof open>
/**
 * Finds a button by its text or its label. When there is none nothing is pressed, and the test
 * fails later at the missing event.
 */
const press = (screen: Screen, name: string) =>
  screen
    .findAll('button')
    .find((button) => button.text() === name || button.attributes('aria-label') === name)
    ?.trigger('click')
const sampleQuote = states.ready?.quote as ProductionQuote
/**
 * Replaces the whole quote prop, since the spread in open isn't deep and would lose the other
 * fields.
 */
const quoted = (more: Partial<ProductionQuote>) => ({ quote: { ...sampleQuote, ...more } })

it('says how much there is to film, and how much is charged', async () => {
  const screen = open('ready')
  const choice = screen.get('[role="radio"][aria-label="精品定制，预计8集"]')
  expect(choice.text()).toMatch(/精品定制 · 预计8集.*¥680\.00.*68元\/集-起订10集.*按10集计价/s)
  await press(screen, '标准定制，预计8集')
  expect(screen.emitted('select')).toEqual([['standard']])

  // Without a recommendation the title names the 10 episodes that are priced, and the extra line
  // that told 8 and 10 apart has to go.
  await screen.setProps(quoted({ recommendedQuantity: null }) as Given)
  expect(screen.text()).toContain('精品定制 · 计价10集')
  expect(screen.text()).not.toContain('按10集计价')
})

it('lets nobody choose how a family is filmed', () => {
  const screen = open('family')
  expect(screen.text()).toMatch(/家庭版按纪录片方式改编.*68元\/分钟.*回忆纪录片/s)
  expect(screen.text()).not.toMatch(/必选|切换套餐会重算实付/)
  expect(screen.find('[aria-label="承制套餐"]').exists()).toBe(false)
})

it('deducts only what friends have given', () => {
  expect(open('ready').text()).toMatch(/共 1,280 次我想看，共抵扣 ¥34\.00−¥34\.00.*共抵扣−¥86\.00实付¥594\.00/s)
  const none = { amountMinor: 68_000, wantDeductionMinor: 0, sponsorDeductionMinor: 0 }
  const packages = sampleQuote.packages.map((pack) => ({ ...pack, ...none }))
  const text = open('ready', quoted({ packages })).text()
  // With nothing deducted, neither a minus sign nor an original price may remain, and the sum is
  // the full 68,000 fen.
  expect([text.includes('−'), text.includes('原价'), text.endsWith('实付¥680.00立即购买')]).toEqual([
    false,
    false,
    true,
  ])
})

it('asks for no wallet when nothing is left to pay', () => {
  const text = open('free').text()
  expect([text.includes('支付方式'), text.endsWith('确认下单')]).toEqual([false, true])
})

it("doesn't tell of another version than the one that is filmed", () => {
  // Version v3 isn't the one that the sample has chosen, so the heading and the publication note
  // must follow the new choice.
  const screen = open('ready', { selectedVersionId: 'v3' })
  expect(screen.get('h2').text()).toBe('夜车')
  expect(screen.text()).not.toContain('已发布')
})

it.each([
  ['unpaid', ['立即购买', '查看订单状态']],
  ['expired', ['取消旧订单并重新报价', '查看订单状态', '立即购买']],
  ['pending', ['处理原订单']],
  ['readOnly', ['查看正式环境原订单', '查看沙箱原订单']],
  ['failed', ['重试']],
  ['empty', ['去我的作品']],
  ['choosing', ['继续加载故事']],
])('offers the ways on that there are: %s', (state, ways) => {
  // The packages are radio buttons and no way on, and buttons without text are filtered out, so
  // what remains is compared in order.
  const buttons = open(state).findAll('button:not([role="radio"])')
  expect(buttons.map((button) => button.text()).filter(Boolean)).toEqual(ways)
})

it.each([
  ['expired', { submitting: true }, '取消旧订单并重新报价 处理中…'],
  ['choosing', { loadingMoreSources: true, selectionLocked: true }, '继续加载故事 加载中…'],
])('says in the button that was tapped what is under way: %s', (state, more, words) => {
  expect(
    open(state, more)
      .findAll('button[aria-busy]')
      .map((button) => button.text()),
  ).toEqual([words])
})

it('leads to the one earlier order, whatever funds it was for', async () => {
  // With a single order the button needs no name for the funds, unlike the two buttons of the
  // readOnly case above.
  const screen = open('readOnly', { readOnlyOrders: [{ orderId: 'b', fundsScope: 'sandbox' }] })
  await press(screen, '查看原订单')
  expect(screen.emitted('inspectReadOnlyOrder')).toEqual([['b']])
})

// From 10,000 on the count is given in 万 with one decimal at most: 12,345 becomes 1.2万, 20,000
// becomes 2万. Zero gives no text at all.
it('counts words as their readers do', () => {
  expect([0, 9999, 10_000, 12_345, 20_000].map(wordCountText)).toEqual(['', '9,999字', '1万字', '1.2万字', '2万字'])
})
