import { defineComponent, h, shallowRef } from 'vue'
import AppButton from '@/components/button/AppButton.vue'
import CenterDialog from '@/components/dialog/CenterDialog.vue'

/** A story that is suggested to its teller on the day after. */
export interface NextDayRecommendation {
  eyebrow: string
  title: string
  storyLine: string
  outlineUrl: string
}

/** No server suggests stories yet. Until one does, nothing is asked for and nothing is kept. */
export const isNextDayRecommendationEnabled = (): boolean => false

export const nextDayRecommendation = shallowRef<NextDayRecommendation | null>(null)

/** Each of these first asks the switch, and gives what holds while it is off. */
export const presentNextDayRecommendation = (_trigger: 'new_auth_session' | 'foreground_resume'): boolean =>
  isNextDayRecommendationEnabled()
export const flushPresentedStoryCards = (_ownerId: string): boolean => isNextDayRecommendationEnabled()
export const syncNextDayRecommendation = (_ownerId: string, _retry: boolean): boolean =>
  isNextDayRecommendationEnabled()
export const rememberNextDayOwner = (): void => undefined
export const recordNextDayHidden = (_nowMs: number): void => undefined
export const reportNextDayBackgrounded = (_nowMs: number): void => undefined
/** What the server hasn't heard of yet is told before anything else. */
export const flushNextDayOutbox = async (): Promise<void> => undefined

export const dismissNextDayRecommendation = (): void => void (nextDayRecommendation.value = null)
export const openNextDayOutline = dismissNextDayRecommendation

/** Lies over the home feed as long as there is a suggestion. */
export const NextDayRecommendationCard = defineComponent(
  (props: { card: NextDayRecommendation }, { emit }) =>
    () =>
      h(CenterDialog, { label: props.card.title, onDismiss: () => emit('close') }, () =>
        h(
          'div',
          { style: { display: 'grid', gap: 'var(--space-3)', padding: 'var(--space-5)', textAlign: 'center' } },
          [
            h('p', { style: { color: 'var(--color-ink-faint)', fontSize: 'var(--text-caption)' } }, props.card.eyebrow),
            h(
              'h2',
              { style: { fontSize: 'var(--text-lead)', fontWeight: 'var(--font-strong)' } },
              h('bdi', props.card.title),
            ),
            h(
              'p',
              { style: { color: 'var(--color-ink-soft)', lineHeight: 'var(--line-normal)' } },
              props.card.storyLine,
            ),
            h(AppButton, { block: true, onClick: () => emit('viewOutline') }, () => '查看大纲'),
            h(AppButton, { block: true, variant: 'outline', onClick: () => emit('close') }, () => '关闭'),
          ],
        ),
      ),
  { props: ['card'], emits: ['close', 'viewOutline'] },
)
