// Snow on the roofs; the cat knows who is still awake.
#define SNOW .7
#define GAIN 1.
#define HALO .35
const vec3 EYE = vec3(.1, 3.5, 5.3), LOOK = vec3(0, 4.3, 0);
const float ZOOM = 2.3, APERTURE = .03, FOCUS = 2.9, HAZE = .006;
const int LAMPS = 3;
// Where the houses stand, and how they are turned.
const vec4 HOUSES[6] = vec4[](vec4(0, 0, 3, 0), vec4(2.3, .35, -2.5, 1.45), vec4(-2.6, .5, -4.5, .25), vec4(.9, .55, -8, -.15), vec4(-3.6, 1.2, -11, 1.35), vec4(3.4, 1.5, -13, .1));

Lamp lamp(int i) {
  if (i == 0) return bulb(vec3(-3, 6.4, -24), vec3(.5, .66, 1) * 330., 1.);
  if (i == 1) return bulb(vec3(.3, 2.9, -1.6), vec3(1, .5, .18) * 16., .2);
  return bulb(vec3(-1., 3.2, -6.6), vec3(1, .5, .18) * 22., .2);
}

float cat(vec3 p) {
  float body = melt(egg(p - vec3(0, .13, 0), vec3(.1, .17, .12)), egg(p - vec3(-.02, .34, 0), vec3(.078, .07, .07)), .06);
  vec3 ear = vec3(abs(p.x + .02), p.yz);
  body = min(body, rod(ear, vec3(.045, .37, 0), vec3(.058, .44, 0), .026, .005));
  return melt(body, rod(p, vec3(.06, .03, .02), vec3(.3, -.08, .16), .03, .018), .04);
}

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 2);
  for (int i = 0; i < 6; i++) {
    vec3 q = p - HOUSES[i].xyz;
    q.xz = turn(q.xz, HOUSES[i].w);
    float slope = .8 * (q.y - 3.35) + .6 * abs(q.z), end = max(abs(q.x) - 2., abs(q.z) - 1.6);
    add(scene, max(max(max(abs(q.x) - 1.8, abs(q.z) - 1.3), slope + .14), -q.y) * .9, 1.);
    add(scene, max(max(slope - .03 * noise(q.xz * 4.) - .02 * abs(sin(q.x * 11.)), -slope - .13), end) * .85, 2.);
    add(scene, box(q - vec3(1.1, 3.3, -.3), vec3(.16, .5, .16), .02), 1.);
  }
  add(scene, cat(p - vec3(-.2, 3.35, 3.)), 3.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 2.) return matt(vec3(.78, .84, .95));
  if (kind == 3.) return matt(vec3(.01));
  vec2 q = vec2(p.x + p.z, p.y) * vec2(1.25, 1.1), f = abs(fract(q) - .5);
  if (abs(n.y) < .3 && p.z < 1. && f.x < .2 && f.y < .27 && p.y < 4.4 && hash(floor(q)) > .3) return lit(vec3(3.8, 1.8, .55));
  return matt(vec3(.16, .05, .045));
}

vec3 sky(vec3 way) {
  vec2 p = way.xy / -way.z;
  vec3 night = mix(vec3(.09, .12, .25), vec3(.02, .035, .11), smoothstep(-.1, .4, way.y));
  return night + vec3(1, .95, .82) * .8 * smoothstep(.125, .12, length(p - vec2(-.105, .1))) * (.7 + .3 * clouds(p * 16.));
}
