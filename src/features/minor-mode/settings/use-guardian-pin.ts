import { computed, ref, shallowRef, watch } from 'vue'
import { isWrongPin, minorModeCredentialMessage } from '../minor-mode-credential'
import { manageMinorMode } from '../minor-mode-management'
import { minorModeEnabled } from '../minor-mode-state'
import { tellFailure } from '@/features/account/tell-failure'

const LENGTH = 4
const digitsOf = (typed: string): string => typed.replace(/\D/g, '').slice(0, LENGTH)

/** Asks for the PIN that ends the mode, or for a new one with which it begins. */
export function useGuardianPin(mayOnlyDisable: boolean, done: (isOn: boolean) => void) {
  const pin = ref('')
  const confirmation = ref('')
  const error = shallowRef('')
  const isBusy = shallowRef(false)
  const isDone = shallowRef(false)
  /** While the mode is on, nobody sets a new PIN: with it, a child would end the mode. */
  const isDisabling = shallowRef(mayOnlyDisable || minorModeEnabled.value)
  /** The mode has just begun. */
  const isOn = computed(() => isDone.value && !isDisabling.value)
  /** The mode may have been switched on this form. */
  let hasTried = false

  watch([minorModeEnabled, isBusy], turn, { flush: 'sync' })
  watch([pin, confirmation], () => {
    pin.value = digitsOf(pin.value)
    confirmation.value = digitsOf(confirmation.value)
    error.value = ''
  })

  /** The mode was switched. After a try on this form it was that one, though its answer was lost. */
  function turn(): void {
    const shallDisable = mayOnlyDisable || minorModeEnabled.value
    if (isBusy.value || isDone.value || isDisabling.value === shallDisable) return
    empty()
    isDone.value = hasTried
    if (!hasTried) isDisabling.value = shallDisable
    // Who comes back reads first that the mode is on.
    else if (isDisabling.value) done(false)
  }

  function empty(): void {
    pin.value = ''
    confirmation.value = ''
  }

  function check(): string {
    if (pin.value.length < LENGTH) return '请输入 4 位数字密码'
    return isDisabling.value || confirmation.value === pin.value ? '' : '两次输入的监护密码不一致'
  }

  async function submit(): Promise<void> {
    if (isBusy.value) return
    if (isDone.value) return done(isOn.value)
    error.value = check()
    if (error.value) return
    hasTried = true
    isBusy.value = true
    const changing = manageMinorMode(
      isDisabling.value
        ? { action: 'disable', pin: pin.value }
        : { action: 'enable', pin: pin.value, confirmation: confirmation.value },
    )
    const problem = changing.then(
      () => '',
      (failure: unknown) => {
        hasTried = !isWrongPin(failure)
        return minorModeCredentialMessage(failure)
      },
    )
    error.value = await tellFailure('未成年人模式', problem, () => true)
    const hasWorked = !error.value
    isDone.value = hasWorked
    isBusy.value = false
    if (!hasWorked) return
    if (isOn.value) empty()
    done(isOn.value)
  }

  return { pin, confirmation, error, isBusy, isDisabling, isOn, submit }
}
