/** The routes of C# controllers, as their attributes and those of the classes behind them declare them. */
import type { Node } from 'web-tree-sitter';

const VERB = /\bHttp(Get|Post|Put|Delete|Patch|Head|Options)\b/;
const TEMPLATE = /\b(?:Route(?:Prefix)?|Http(?:Get|Post|Put|Delete|Patch|Head|Options))\s*\(\s*"([^"]*)"\s*[,)]/;
/** In a constant, for example, or in an attribute of the project's own. */
const UNREADABLE_TEMPLATE =
  /\b(?:\w*Route\w*|Http(?:Get|Post|Put|Delete|Patch|Head|Options))\s*\(\s*(?!\)|(?:Name|Order)\s*=)/;
/** The framework's own declare no template, and an interface can't. */
const BASE_WITHOUT_TEMPLATE = /^(?:(?:Api|OData)?Controller|ControllerBase|I[A-Z].*)$/;

/** Undefined where there is none, null where it can't be known. */
type Template = string | null | undefined;

export interface CSharpClass {
  name: string;
  /** The name with the number of type parameters, as in "Crud<1>": a plain "Crud" may stand beside it. */
  id: string;
  /** The id of what it names first after its colon. */
  base: string | undefined;
  isAbstract: boolean;
  isPartial: boolean;
  template: Template;
  /** None for a class that is no controller. */
  actions: { verb: string; name: string; template: Template }[];
}

export interface ControllerRoute {
  name: string;
  path: string | null;
}

export function readClass(declaration: Node): CSharpClass {
  const children = declaration.namedChildren;
  const childOfType = (wanted: string) => children.find(({ type }) => type === wanted);
  const modifiers = children.filter(({ type }) => type === 'modifier').map(({ text }) => text);
  const name = declaration.childForFieldName('name')?.text ?? '';
  const attributes = attributeLists(declaration);
  const isController = name.endsWith('Controller') || attributes.some((list) => /\bApiController\b/.test(list));
  return {
    name,
    id: classId(name, childOfType('type_parameter_list')),
    base: baseId(childOfType('base_list')?.firstNamedChild),
    isAbstract: modifiers.includes('abstract'),
    isPartial: modifiers.includes('partial'),
    template: templateIn(attributes),
    actions: isController ? actionsIn(declaration) : [],
  };
}

function classId(name: string, typeParameters: Node | null | undefined): string {
  return typeParameters ? `${name}<${typeParameters.namedChildCount}>` : name;
}

function baseId(type: Node | null | undefined): string | undefined {
  if (type?.type === 'qualified_name') return baseId(type.childForFieldName('name'));
  return type?.type === 'generic_name' ? classId(type.firstNamedChild?.text ?? '', type.lastNamedChild) : type?.text;
}

function actionsIn(controller: Node): CSharpClass['actions'] {
  const members = controller.childForFieldName('body')?.namedChildren ?? [];
  return members.flatMap((member) => {
    const attributes = member.type === 'method_declaration' ? attributeLists(member) : [];
    const verb = firstMatch(attributes, VERB)?.toUpperCase();
    const name = member.childForFieldName('name')?.text || 'Action';
    return verb ? { verb, name, template: templateIn(attributes) } : [];
  });
}

function attributeLists(declaration: Node): string[] {
  return declaration.namedChildren.filter(({ type }) => type === 'attribute_list').map(({ text }) => text);
}

function templateIn(attributes: string[]): Template {
  const isUnreadable = attributes.some((list) => UNREADABLE_TEMPLATE.test(list));
  return firstMatch(attributes, TEMPLATE) ?? (isUnreadable ? null : undefined);
}

function firstMatch(lists: readonly string[], pattern: RegExp): string | undefined {
  return lists.map((list) => pattern.exec(list)?.[1]).find((match) => match !== undefined);
}

/** Made of all classes of a scan, since a controller's template may stand at a class behind it. */
export class ControllerRoutes {
  readonly #byId: Map<string, CSharpClass[]>;
  readonly #byBase: Map<string | undefined, CSharpClass[]>;

  constructor(classes: readonly CSharpClass[]) {
    this.#byId = Map.groupBy(classes, ({ id }) => id);
    this.#byBase = Map.groupBy(classes, ({ base }) => base);
  }

  of(controller: CSharpClass): ControllerRoute[] {
    if (controller.actions.length === 0) return [];
    // An abstract one has no address: what it declares is found at its heirs.
    const homes = controller.isAbstract ? this.#heirsOf(controller) : [controller];
    const templates = homes.map((home) => this.#templateOf(home));
    return controller.actions.map(({ verb, name, template }) => ({
      name: `${verb} /${routeName(controller)}/${name}`,
      path:
        onlyOne(homes.map((home, index) => buildRoutePath(templates[index], template, routeName(home), name))) ?? null,
    }));
  }

  /** Its own, else that of the nearest class behind it. */
  #templateOf(declared: CSharpClass, heirs: readonly CSharpClass[] = []): Template {
    if (declared.template !== undefined) return declared.template;
    if (heirs.includes(declared)) return null;
    const namesakes = this.#byId.get(declared.id) ?? [];
    const parts = declared.isPartial ? namesakes.filter(({ isPartial }) => isPartial) : [declared];
    const ofParts = onlyOne(parts.flatMap(({ template }) => (template === undefined ? [] : template)));
    const base = parts.find((part) => part.base)?.base;
    if (ofParts !== undefined || !base) return ofParts;
    const bases = this.#byId.get(base);
    if (!bases) return BASE_WITHOUT_TEMPLATE.test(base) ? undefined : null;
    return onlyOne(bases.map((each) => this.#templateOf(each, [...heirs, declared])));
  }

  #heirsOf(declared: CSharpClass, bases: readonly CSharpClass[] = []): CSharpClass[] {
    const heirs = (this.#byBase.get(declared.id) ?? []).filter((heir) => heir !== declared && !bases.includes(heir));
    return heirs.flatMap((heir) => (heir.isAbstract ? this.#heirsOf(heir, [...bases, declared]) : heir));
  }
}

/** What all agree on; null where they don't. */
function onlyOne<T>(values: readonly T[]): T | null | undefined {
  return new Set(values).size > 1 ? null : values[0];
}

function routeName({ name }: CSharpClass): string {
  return name.replace(/Controller$/, '') || name;
}

/** @example buildRoutePath('api/[controller]', '{id}', 'Users', 'Get') // '/api/users/:param' */
export function buildRoutePath(
  classTemplate: Template,
  methodTemplate: Template,
  baseName: string,
  action: string,
): string | null {
  const standsAlone = methodTemplate && /^~?\//.test(methodTemplate);
  const templates = standsAlone ? [methodTemplate.replace(/^~/, '')] : [classTemplate, methodTemplate];
  if (templates.includes(null) || templates.every((template) => template === undefined)) return null;
  const names = templates
    .join('/')
    .replace(/\[controller\]/gi, baseName.toLowerCase())
    .replace(/\[action\]/gi, action.toLowerCase())
    .replace(/\{[^}]+\}/g, ':param')
    .split('/');
  return `/${names.filter(Boolean).join('/')}`;
}
