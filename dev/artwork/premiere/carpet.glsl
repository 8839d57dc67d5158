// The red carpet at night, from where one steps onto it: ropes and photographers at both sides, lamps above, the doors far ahead.
// Everything at the height h and the place x stands at (x, HORIZON + 1 - h) * near on the picture.

const float HORIZON = .8;
const float EDGE = .36;
const float ROPE = .43;

vec3 floorAt(vec2 p) {
  float near = p.y - HORIZON, across = p.x / near, ahead = 1. / near;
  float onCarpet = smoothstep(EDGE, EDGE - .004, abs(across));
  float pile = noise(vec2(across * 160., ahead * 90.)) * .5 + noise(vec2(across * 22., ahead * 9.)) * .5;
  vec3 carpet = vec3(.42, .008, .02) * (.62 + .5 * pile);
  carpet *= .5 + .9 * exp(-across * across * 14.) + .5 * exp(-near * 5.);
  carpet += vec3(.9, .34, .12) * exp(-near * 9.) * .5;
  float border = smoothstep(.012, .006, abs(abs(across) - EDGE + .02));
  carpet = mix(carpet, vec3(.8, .42, .12) * (.35 + exp(-near * 3.)), border);
  // Polished stone mirrors the lamps.
  float wave = noise(vec2(across * 30., ahead * 4.));
  vec3 stone = vec3(.011, .002, .005) + vec3(.5, .17, .05) * .14 * pow(wave, 3.) * smoothstep(0., .2, near) + vec3(.05, .004, .01) * exp(-near * 12.);
  return mix(stone, carpet, onCarpet);
}

vec3 nightAt(vec2 p) {
  float up = HORIZON - p.y;
  vec3 color = mix(vec3(.055, .004, .012), vec3(.004, .001, .005), smoothstep(0., .7, up));
  // Two beams that cross above the doors.
  for (float side = -1.; side < 2.; side += 2.) {
    vec2 from = p - vec2(side * .17, HORIZON), along = normalize(vec2(side * -.42, -1));
    float off = dot(from, vec2(-along.y, along.x)), far = dot(from, along);
    color += vec3(.8, .4, .2) * .1 * exp(-pow(off / (.02 + far * .1), 2.)) * step(0., far) * exp(-far * 1.6);
  }
  color += vec3(1, .34, .1) * .5 * exp(-length(p * vec2(1, .8) - vec2(0, HORIZON * .8)) * 8.);
  return color;
}

vec4 draw(vec2 at) {
  vec2 p = (at - vec2(size.x * .5, 0)) / size.x;
  float side = abs(p.x), half_ = sign(p.x);
  vec3 color = p.y > HORIZON + .001 ? floorAt(p) : nightAt(p);

  // The doors, with light behind them.
  vec2 door = vec2(side, HORIZON + .13 - p.y);
  float arch = door.y < .15 ? door.x - .062 : length(vec2(door.x, door.y - .15)) - .062;
  if (door.y > 0.) {
    color = mix(color, vec3(.5, .22, .06), smoothstep(.022, .018, arch));
    color = mix(color, vec3(1.3, .86, .42) * (1. - door.y * 1.6), smoothstep(.002, -.004, arch));
  }

  // Lamps on two lines above the carpet.
  for (float i = 7.; i > 0.; i--) {
    float near = 1. / (.55 + i * .62);
    vec2 lamp = vec2(.72, 0) * near + vec2(0, HORIZON - near * .86);
    float far = length(vec2(side, p.y) - lamp), radius = .021 * near + .002;
    color += vec3(1, .6, .28) * (smoothstep(radius, radius * .6, far) + .34 * exp(-far * far / (radius * radius * 12.)));
  }

  // Photographers behind the ropes, the nearest last.
  for (float i = 13.; i >= 0.; i--) {
    float near = 1. / (.82 + i * .4), who = hash(vec2(i, half_ * 7.));
    vec2 q = vec2(side, p.y - HORIZON) / near - vec2(.66 + .14 * who, 1. - .72 - .08 * who);
    float head = length(q * vec2(1.12, 1)) - .07;
    vec2 chest = max(abs(q - vec2(0, .5)) - vec2(.045 + .05 * smoothstep(.1, .3, q.y), .28), 0.);
    float shape = min(head, length(chest) - .1);
    // The carpet's light falls on whatever is turned to it.
    float lit = smoothstep(-.035, .004, shape) * smoothstep(.03, -.13, q.x) * smoothstep(.55, -.1, q.y);
    vec3 cloth = vec3(.011, .003, .007) + vec3(.8, .25, .09) * .3 * lit;
    color = mix(color, cloth, smoothstep(.012, -.006, shape));
    // Every third one has just pressed the button.
    float flash = length(q - vec2(-.075, .05));
    if (who > .64) color += vec3(1, .93, .82) * (exp(-flash * flash * 900.) * 1.6 + .12 * exp(-flash * 14.));
  }

  // Gold posts and the velvet ropes between them.
  float near = side / ROPE, ahead = 1. / near, between = fract((ahead - .86) / .78);
  float hang = HORIZON + near * (1. - .36 + .5 * between * (1. - between));
  float thick = abs(p.y - hang) / near;
  if (ahead > .86 && ahead < 6.) color = mix(color, vec3(.5, .012, .03) * (1.3 - thick * 40.), smoothstep(.019, .014, thick));
  for (float i = 6.; i >= 0.; i--) {
    float size_ = 1. / (.86 + i * .78);
    vec2 q = vec2(side, p.y - HORIZON) / size_ - vec2(ROPE, 1);
    float post = max(abs(q.x) - .011, max(-q.y - .39, q.y));
    float ball = min(length(q - vec2(0, -.4)) - .024, length(q * vec2(.4, 1.4)) - .024);
    float shape = min(post, ball);
    color = mix(color, gold(vec2(q.x * 60., .1), 1.) * .9, smoothstep(.003, -.001, shape));
  }
  return vec4(color * (.98 + .04 * hash(at)), 1);
}
