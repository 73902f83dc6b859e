import type { Files } from './Files.ts'
import type { Asset, Group, Role, StoredFile, User } from './records.ts'
import { Refusal } from './refusals.ts'

/** The users' assets, in groups that also hold the cast of a show. */
export class Library {
  readonly assets = new Map<number, Asset>()
  readonly groups = new Map<number, Group>()
  readonly roles = new Map<number, Role>()

  constructor(
    private readonly files: Files,
    private readonly nextId: () => number,
  ) {}

  assetsOf(user: User) {
    return [...this.assets.values()].filter((asset) => asset.owner === user.id)
  }

  asset(user: User, id: number) {
    const asset = this.assets.get(id)
    if (asset?.owner !== user.id) throw new Refusal('notFound')
    return asset
  }

  /** Turns a file into an asset; a file makes one asset, however often it is asked for. */
  addAsset(user: User, file: StoredFile, name: string, seconds: number, groupId?: number, time = Date.now()) {
    if (!file.data) throw new Refusal('fileMissing')
    const existing = this.assetsOf(user).find((asset) => asset.fileId === file.id)
    if (existing) return existing
    const asset: Asset = {
      id: this.nextId(),
      owner: user.id,
      name,
      kind: file.kind,
      format: file.format,
      timeSpan: String(seconds),
      size: file.size,
      fileId: file.id,
      groupId: groupId ? this.group(user, groupId).id : this.defaultGroup(user).id,
      createTime: time,
      media: this.files.factsOf(file),
    }
    this.assets.set(asset.id, asset)
    return asset
  }

  groupsOf(user: User) {
    this.defaultGroup(user)
    return [...this.groups.values()].filter((group) => group.owner === user.id)
  }

  group(user: User, id: number) {
    const group = this.groups.get(id)
    if (group?.owner !== user.id) throw new Refusal('notFound')
    return group
  }

  defaultGroup(user: User) {
    const existing = [...this.groups.values()].find((group) => group.owner === user.id && group.isDefault)
    return existing ?? this.addGroup(user, '', '', true)
  }

  addGroup(user: User, name: string, description: string, isDefault = false) {
    const group: Group = { id: this.nextId(), owner: user.id, name, description, isDefault }
    this.groups.set(group.id, group)
    return group
  }

  /** Takes a group away and gives the default one, which now holds its assets. */
  removeGroup(user: User, group: Group) {
    if (group.isDefault) throw new Refusal('defaultGroup')
    const home = this.defaultGroup(user)
    for (const asset of this.assetsOf(user)) if (asset.groupId === group.id) asset.groupId = home.id
    for (const role of this.rolesOf(group)) this.roles.delete(role.id)
    this.groups.delete(group.id)
    return home
  }

  rolesOf(group: Group) {
    return [...this.roles.values()].filter((role) => role.groupId === group.id)
  }

  role(user: User, id: number) {
    const role = this.roles.get(id)
    if (!role) throw new Refusal('notFound')
    this.group(user, role.groupId)
    return role
  }

  addRole(group: Group, name: string, gender: number | null) {
    const role: Role = {
      id: this.nextId(),
      groupId: group.id,
      name,
      timbreId: null,
      timbreName: '',
      gender,
    }
    this.roles.set(role.id, role)
    return role
  }
}
