import type { PickKind } from '@/platform/types'
import { MAX_ATTACHMENTS } from '@/services/agent/AgentSession'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

/** The agent's tab, and the files from the phone that go with a message. */
export class Agent extends Feature {
  readonly state = this.sessionState(() => ({ agentImportOpen: false, agentKeyboardHeight: 0 }))

  readonly page: PageRules = {
    fullHeight: () => true,
    keyboardHeight: () => this.state.agentKeyboardHeight,
    shown: () => this.app.models.agent.resume(),
    hidden: () => this.app.models.agent.pause(),
    leave: () => this.app.models.agent.pause(),
    sheets: () => [[!this.app.state.showLogin, () => this.app.navigation.switchTab('home')]],
  }

  openAgentImport = () => {
    const { agent, agentMedia } = this.app.models
    if (!this.app.requireSignIn() || agent.busy || agent.uploading) return
    // What was uploaded beside a file that failed has joined its message.
    agentMedia.removeDone()
    if (agent.attachments.length >= MAX_ATTACHMENTS) agent.actionError = 'ATTACHMENT_LIMIT'
    else this.state.agentImportOpen = true
  }

  chooseAgentMedia = (kind: PickKind, album = false) =>
    this.app.runner.runAction(async () => {
      const { agent, agentMedia } = this.app.models
      agentMedia.removeDone()
      const room = MAX_ATTACHMENTS - agent.attachments.length - agentMedia.files.length
      // One more would be uploaded, and then missing from the message.
      if (room < 1) return this.app.say('selectionLimit')
      await agentMedia.choose(kind, room, album)
      for (const file of agentMedia.files) file.projectId = undefined
    })

  uploadAgentMedia = async () => {
    const { agent, agentMedia } = this.app.models
    if (!agent.authenticated || agent.busy || agent.uploading) return
    const current = agent.follow()
    agent.uploading = true
    await agentMedia.upload()
    if (current() && agent.uploading) this.#takeUploaded()
  }

  closeAgentImport = () => {
    this.state.agentImportOpen = false
    // Nobody waits for the rest of a cancelled upload, which a hanging line may keep for long.
    if (this.app.models.agent.uploading) this.#takeUploaded()
  }

  openAgentTask = async (taskId: string) => {
    if (/^\d+$/.test(taskId) && Number.isSafeInteger(Number(taskId)))
      await this.app.detail.openTaskId(Number(taskId))
  }

  #takeUploaded() {
    const { agent, agentMedia } = this.app.models
    agent.uploading = false
    // The files took up storage, whose use comes with the account.
    void this.app.works.loadAccount()
    const done = agentMedia.files.filter(({ state }) => state === 'done')
    for (const file of done) agent.attach(file)
    if (!done.length || done.length < agentMedia.files.length) return
    this.state.agentImportOpen = false
    agentMedia.clear()
  }
}
