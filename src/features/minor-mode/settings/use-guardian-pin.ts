import { ref, shallowRef, watch } from 'vue'
import { minorModeCredentialMessage } from '../minor-mode-credential'
import { manageMinorMode } from '../minor-mode-management'
import { tellFailure } from '@/features/account/tell-failure'

const LENGTH = 4
const digitsOf = (typed: string): string => typed.replace(/\D/g, '').slice(0, LENGTH)

/** Asks for the PIN that ends the mode, or for a new one with which it begins. */
export function useGuardianPin(isDisabling: boolean, done: () => void) {
  const pin = ref('')
  const confirmation = ref('')
  const error = shallowRef('')
  const isBusy = shallowRef(false)
  /** The mode has just begun. */
  const isOn = shallowRef(false)

  watch([pin, confirmation], () => {
    pin.value = digitsOf(pin.value)
    confirmation.value = digitsOf(confirmation.value)
    error.value = ''
  })

  function check(): string {
    if (pin.value.length < LENGTH) return '请输入 4 位数字密码'
    return isDisabling || confirmation.value === pin.value ? '' : '两次输入的监护密码不一致'
  }

  async function submit(): Promise<void> {
    if (isBusy.value) return
    if (isOn.value) return done()
    error.value = check()
    if (error.value) return
    isBusy.value = true
    const changing = manageMinorMode(
      isDisabling
        ? { action: 'disable', pin: pin.value }
        : { action: 'enable', pin: pin.value, confirmation: confirmation.value },
    )
    const problem = changing.then(() => '', minorModeCredentialMessage)
    error.value = await tellFailure('未成年人模式', problem, () => true)
    isBusy.value = false
    if (error.value) return
    if (!isDisabling) {
      isOn.value = true
      pin.value = ''
      confirmation.value = ''
    }
    done()
  }

  return { pin, confirmation, error, isBusy, isOn, submit }
}
