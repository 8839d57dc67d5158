// Fireworks over the old town; she sees them for the first time.
#define GAIN 1.
const vec3 EYE = vec3(0, 1.5, 5.4), LOOK = vec3(0, 2.15, 0);
const float ZOOM = 1.8, APERTURE = .02, FOCUS = 5.4, HAZE = .004;
const int LAMPS = 2;
const vec3 OTHERS[5] = vec3[](vec3(-.95, -.1, -.5), vec3(.82, .03, -1.2), vec3(1.3, -.12, .1), vec3(-.62, 0, -2.4), vec3(-1.5, 0, -1.6));

Lamp lamp(int i) {
  if (i == 0) return bulb(vec3(-3, 9, -14), vec3(1, .55, .25) * 260., 1.);
  return bulb(vec3(5, 8, -12), vec3(1, .2, .2) * 120., 1.);
}

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  // A father, the child on his shoulders; others further on.
  float crowd = person(p, .7, .05, 0.);
  vec3 child = (p - vec3(0, 1.17, .02)) / .6;
  crowd = min(crowd, max(person(child, .55, 0., .2), .5 - child.y) * .6);
  crowd = min(crowd, rod(vec3(abs(p.x), p.yz), vec3(.08, 1.5, 0), vec3(.13, 1.2, -.1), .06, .045));
  add(scene, crowd, 2.);
  for (int i = 0; i < 5; i++) {
    vec3 q = p - OTHERS[i];
    q.xz = turn(q.xz, .4 * float(i - 2));
    add(scene, person(q, .3 + .12 * float(i), .03, i % 2 == 0 ? .3 : 0.), 2.);
  }
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  return Surface(vec3(.04, .03, .045), vec3(0), kind == 1. ? .5 : 0., .12);
}

/** Sparks on their way out, each with its own trail. */
vec3 burst(vec2 p, vec2 at, float size, vec3 color, float number) {
  vec2 q = p - at - vec2(0, -.12 * dot(p - at, p - at) / size);
  float r = length(q) / size, angle = atan(q.y, q.x) / (2. * PI) * 64., spark = floor(angle);
  float end = .72 + .28 * hash(vec2(spark, number)), ring = mix(.3, 1., hash(vec2(spark, number + 4.)));
  float line = smoothstep(.34, .05, abs(fract(angle) - .5) * (.5 + r));
  float trail = smoothstep(end * ring * .35, end * ring, r) * smoothstep(end * ring + .03, end * ring, r);
  return color * (line * trail * 5. + .22 * exp(-r * 2.6));
}

vec3 sky(vec3 way) {
  vec2 p = way.xy / max(-way.z, .05);
  vec3 light = mix(vec3(.13, .05, .07), vec3(.015, .016, .05), smoothstep(0., .7, p.y));
  light += burst(p, vec2(-.14, .5), .25, vec3(1, .55, .2), 1.) + burst(p, vec2(.21, .36), .17, vec3(1, .13, .1), 2.);
  light += burst(p, vec2(.12, .63), .12, vec3(.55, .7, 1), 3.);
  // Roofs with turned-up eaves along the horizon.
  float x = mod(p.x + .13, .34) - .17, eave = .075 + .05 * floor(2. * hash(vec2(floor((p.x + .13) / .34), 2)));
  float roof = eave + .055 - .5 * abs(x) + 1.5 * x * x;
  float house = max(step(p.y, eave) * step(abs(x), .1), step(p.y, roof) * step(eave - .005, p.y));
  vec3 wall = vec3(.012, .008, .018);
  vec2 pane = fract(vec2(x * 30., p.y * 26.)) - .5;
  if (p.y < eave - .008 && abs(pane.x) < .28 && abs(pane.y) < .3 && hash(floor(vec2(p.x * 30., p.y * 26.))) > .4) wall = vec3(1.2, .5, .15);
  return way.z > 0. ? vec3(.02) : mix(light, wall, house);
}
