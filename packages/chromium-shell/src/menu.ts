import { EventEmitter } from "node:events";
import type { MenuItem as ElectronMenuItem, MenuItemConstructorOptions } from "electron";

export class MenuItem
  implements
    Pick<ElectronMenuItem, "checked" | "click" | "enabled" | "id" | "label" | "type" | "visible">
{
  readonly id: string;
  readonly type: NonNullable<MenuItemConstructorOptions["type"]>;
  readonly role: MenuItemConstructorOptions["role"];
  readonly accelerator: MenuItemConstructorOptions["accelerator"];
  readonly submenu: Menu | undefined;
  label: string;
  enabled: boolean;
  visible: boolean;
  checked: boolean;
  readonly #click: MenuItemConstructorOptions["click"];

  constructor(options: MenuItemConstructorOptions) {
    const { submenu } = options;
    this.id = options.id ?? "";
    this.role = options.role;
    this.accelerator = options.accelerator;
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : undefined;
    this.type = options.type ?? (submenu ? "submenu" : "normal");
    this.label = options.label ?? options.role ?? "";
    this.enabled = options.enabled ?? true;
    this.visible = options.visible ?? true;
    this.checked = options.checked ?? false;
    this.#click = options.click;
  }

  /** What a click does; a checkbox changes before its action runs. */
  readonly click = () => {
    if (this.type === "checkbox") this.checked = !this.checked;
    const action = this.#click as
      | ((item: MenuItem, window: undefined, event: object) => void)
      | undefined;
    action?.(this, undefined, {});
  };
}

let applicationMenu: Menu | null = null;

/** The roles that a key can play, since the application's menu has them. */
export const menuRoles = (menu = applicationMenu): ReadonlySet<MenuItem["role"]> =>
  new Set(
    menu?.items.flatMap(({ role, submenu }) => [role, ...(submenu ? menuRoles(submenu) : [])]),
  );

export class Menu extends EventEmitter {
  readonly items: MenuItem[] = [];

  static buildFromTemplate(template: MenuItemConstructorOptions[]) {
    const menu = new Menu();
    for (const options of template) menu.append(new MenuItem(options));
    return menu;
  }
  static getApplicationMenu = () => applicationMenu;
  static setApplicationMenu(menu: Menu | null) {
    applicationMenu = menu;
  }

  append(item: MenuItem) {
    this.items.push(item);
  }

  getMenuItemById(id: string): MenuItem | null {
    for (const item of this.items) {
      const found = item.id === id ? item : item.submenu?.getMenuItemById(id);
      if (found) return found;
    }
    return null;
  }
}
