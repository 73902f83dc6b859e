import { EDITOR_TASK_TYPES } from '../../src/session/taskTypes.ts'
import type { Task, User } from '../records.ts'
import { Refusal } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { newProject } from './newProject.ts'
import type { Project } from './Project.ts'
import type { ProjectShape } from './records.ts'
import { NO_PROJECT } from './refusals.ts'

/** The projects of finished translations. Each is made when it is first asked for. */
export class Projects {
  readonly shapes = new Map<number, ProjectShape>()
  readonly #projects = new Map<number, Project>()

  constructor(private readonly sandbox: Sandbox) {}

  find(user: User, task: Task) {
    if (task.status !== 1 || !EDITOR_TASK_TYPES.includes(task.plan.taskType)) return undefined
    const project =
      this.#projects.get(task.id) ?? newProject(this.sandbox, user, task, this.shapes.get(task.id) ?? {})
    this.#projects.set(task.id, project)
    return project
  }

  get(user: User, task: Task) {
    const project = this.find(user, task)
    if (!project) throw new Refusal(NO_PROJECT)
    return project
  }

  isEdited(task: Task) {
    return this.#projects.get(task.id)?.edited ?? false
  }
}
