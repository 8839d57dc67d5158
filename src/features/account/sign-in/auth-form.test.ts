/*
 * Checks which field a failure is shown at and whose words win: the service's, trimmed, where the
 * rule allows it, and otherwise the form's own. An empty failure still has to give a message.
 */
import { expect, it } from 'vitest'
import { authErrorToField } from './auth-form'

it.each([
  ['the words of the service', { kind: 'locked', message: ' 账号已锁定到明天 ' }, 'form', '账号已锁定到明天'],
  [
    'own words where the service says nothing',
    { kind: 'cooldown', message: '  ' },
    'code',
    '验证码发送过于频繁，请稍后再试',
  ],
  [
    'own words where the service speaks of passwords',
    { kind: 'invalid_credentials', message: '密码不正确' },
    'code',
    '验证码不对，请核对或重新获取',
  ],
  ['the message of a failure nobody knows', { kind: 'new_kind', message: '请更新应用' }, 'form', '请更新应用'],
  ['something in any case', {}, 'form', '请求未能完成，请重试'],
])('shows %s', (_name, failure, field, message) => {
  expect(authErrorToField(failure)).toEqual({ field, message })
})
