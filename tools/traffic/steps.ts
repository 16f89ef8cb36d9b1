// Sends one step of a fight: the command that led to it, and the actions that followed.
import type { FightStep } from './fight.ts';
import type { Stage } from './stage.ts';
import type { TeamName } from './types.ts';

/**
 * The client sends the player's own commands, and the server answers them. The other side's commands come from the
 * server in a packet with the id `told`, or not at all when `told` is null.
 */
export function sendStep(
  stage: Stage,
  connection: number,
  step: FightStep,
  selfTeam: TeamName,
  told: number | null,
): void {
  if (step.nova !== null) {
    stage.send(connection, 'server', 630, step.nova);
    return;
  }
  const own = step.team === selfTeam;
  if (step.command !== null) {
    const { target, slot } = step.command;
    if (own) stage.ask(connection, 609, [target, slot], 610, ['NEC_OK', target, slot]);
    else if (told !== null) stage.send(connection, 'server', told, [target, slot]);
  }
  if (own) stage.send(connection, 'server', 607, ['NEC_OK', step.turn, step.actions]);
  else stage.send(connection, 'server', 608, [step.actions]);
}
