import { expect, test, vi } from 'vitest'
import { PHONE_NUMBER, reloadedApp, signedInPhone } from '@/testing/testApp'
import { testEngine } from '@/testing/testEditor'

// There is no browser to look into media, so every file counts as what it was asked for.
vi.mock('@/platform/downloads', async (original) => ({
  ...(await original<object>()),
  downloadEditorMedia: (path: string) => ({ done: Promise.resolve({ path, release() {} }), cancel() {} }),
}))

async function withTranslation(editor = testEngine().bridge) {
  const { phone, service } = await signedInPhone({ editor })
  const app = await reloadedApp(phone)
  const taskId = service.addProject(PHONE_NUMBER, { rows: 2 })
  return { app, taskId }
}

test('a finished translation opens the editor, which is emptied when left and reopened on the way back', async () => {
  const { app, taskId } = await withTranslation()
  await app.detail.openTaskId(taskId)
  const session = app.editor.session!
  expect([app.state.page, session.editable]).toEqual(['editor', true])

  app.navigation.go('account')
  expect(session.project).toBeNull()
  app.navigation.back()
  await expect.poll(() => session.editable).toBe(true)
  expect(session.taskId).toBe(taskId)

  app.navigation.sessionExpired()
  expect([app.state.page, session.project]).toEqual(['home', null])
})

test('nothing is opened when the user has gone back before the editor’s code arrived', async () => {
  const { app, taskId } = await withTranslation()
  const opening = app.editor.openEditor(taskId)
  app.navigation.back()
  await opening
  expect([app.state.page, app.editor.session?.taskId]).toEqual(['home', 0])
})

test('without an engine the work opens as its detail', async () => {
  const { app, taskId } = await withTranslation({ ...testEngine().bridge, available: () => false })
  await app.detail.openTaskId(taskId)
  expect(app.state.page).toBe('detail')
})
