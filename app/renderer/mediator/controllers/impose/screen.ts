/*
 * Describes the imposition screen as data: its menu entry, its one mediator, and the calls that
 * pass entering and leaving the view on to it.
 */
import type { Screen } from '../../Screen.ts';
import { ImposeMediator } from './ImposeMediator.ts';

declare module '../../Controllers.ts' {
  interface Controllers {
    imposeMediator: ImposeMediator;
  }
}

export const imposition: Screen = {
  menu: { id: 'impose', icon: 'booklet', text: 'menu.impose', feature: 'impose' },
  controllers: { imposeMediator: ImposeMediator },
  dependsOn: ['impose_presets', 'impose_auto'],
  view: {
    enter: ({ imposeMediator }) => imposeMediator.enter(),
    leave: ({ imposeMediator }) => imposeMediator.leave(),
  },
};
