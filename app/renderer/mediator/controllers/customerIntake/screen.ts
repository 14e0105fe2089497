/*
 * Describes customer intake as a screen: its menu entry, mediators, settings, buttons and what it
 * depends on. Entering, leaving and starting go to customerIntakeMediator, and opening the
 * settings goes to intakeSettingsMediator. The other two mediators are only registered here.
 */
import type { Screen } from '../../Screen.ts';
import { DirectIntakeMediator } from './direct/DirectIntakeMediator.ts';
import { CustomerIntakeMediator } from './entry/CustomerIntakeMediator.ts';
import { IntakeJobsMediator } from './progress/IntakeJobsMediator.ts';
import { IntakeSettingsMediator } from './settings/IntakeSettingsMediator.ts';

/**
 * Merges the mediators into the shared Controllers type, and has no effect at run time. The names
 * must match the keys under controllers below, since the hooks take their mediator out by name.
 */
declare module '../../Controllers.ts' {
  interface Controllers {
    customerIntakeMediator: CustomerIntakeMediator;
    directIntakeMediator: DirectIntakeMediator;
    intakeSettingsMediator: IntakeSettingsMediator;
    intakeJobsMediator: IntakeJobsMediator;
  }
}

export const customerIntake: Screen = {
  menu: { id: 'customer-intake', icon: 'intake', text: 'menu.customerIntake', feature: 'intake' },
  controllers: {
    customerIntakeMediator: CustomerIntakeMediator,
    directIntakeMediator: DirectIntakeMediator,
    intakeSettingsMediator: IntakeSettingsMediator,
    intakeJobsMediator: IntakeJobsMediator,
  },
  view: {
    enter: ({ customerIntakeMediator }) => customerIntakeMediator.enter(),
    leave: ({ customerIntakeMediator }) => customerIntakeMediator.leave(),
  },
  settings: {
    text: 'header.intakePathSettings',
    open: ({ intakeSettingsMediator }) => intakeSettingsMediator.open(),
  },
  start: ({ customerIntakeMediator }) => customerIntakeMediator.startupEnter(),
  dependsOn: ['direct_intake', 'intake_base', 'intake_left', 'intake_sends'],
  buttons: ['intakeSettingsBtn', 'intakeDirectAddBtn', 'intakeJobsChip'],
};
